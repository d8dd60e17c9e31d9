import { useEffect } from 'react';
import type { ChatMessage } from '@/services/chat/chat-records';
import { noteReceiptCommit } from '@/services/relay/receipt-diagnostics';

/** Logs when a changed receipt of an own message has reached the screen. */
export function useReceiptDiagnostics({ id, fromMe, status }: ChatMessage): void {
  useEffect(() => {
    if (fromMe && status) noteReceiptCommit(id, status);
  }, [id, fromMe, status]);
}
