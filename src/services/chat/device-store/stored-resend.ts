import type { MessageState } from '@/core/message-state';
import { messageOf } from '@/lib/errors';
import type { MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById } from '@/services/chat/messages/in-memory';
import type { Outbox } from '@/services/chat/outbox';
import { createLoadBackTo } from './load-back-to';

type Resend = (conversationId: string, id: MessageRowId, seq?: number) => void;

interface StoredResendPorts {
  resend: Resend;
  hasMessage(id: MessageRowId): Promise<boolean>;
  loadOlderMessages(conversationId: string, until: MessageRowId): Promise<void>;
  outbox(): Pick<Outbox, 'done' | 'fail'>;
}

/**
 * Loads a waiting text into memory before it is sent again. It may be older than the messages in
 * memory, and could otherwise neither be sent nor marked as failed.
 */
export function createStoredResend(state: MessageState, ports: StoredResendPorts): Resend {
  const loadBackTo = createLoadBackTo(state, ports.loadOlderMessages);
  const isLoaded = (conversationId: string, id: MessageRowId) =>
    messageById(conversationById(state, conversationId), id) !== undefined;

  async function loadAndResend(conversationId: string, id: MessageRowId, seq?: number) {
    if (!(await ports.hasMessage(id))) return ports.outbox().done(id);
    if (!(await loadBackTo(conversationId, id))) throw new Error('ERR_MESSAGE_NOT_LOADED');
    ports.resend(conversationId, id, seq);
  }

  return (conversationId, id, seq) => {
    if (isLoaded(conversationId, id)) return ports.resend(conversationId, id, seq);
    loadAndResend(conversationId, id, seq).catch((error) =>
      ports.outbox().fail(conversationId, id, messageOf(error)),
    );
  };
}
