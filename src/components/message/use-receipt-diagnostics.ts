import { useEffect } from 'react';
import type { ChatMessage } from '@/services/chat/chat-records';
import { noteReceiptCommit } from '@/services/relay/receipt-diagnostics';

/** Logs when the screen shows that one of the user's own messages was delivered or read. */
export function useReceiptDiagnostics({ id, fromMe, status }: ChatMessage): void {
  useEffect(() => {
    if (fromMe && status) noteReceiptCommit(id, status);
  }, [id, fromMe, status]);
}
