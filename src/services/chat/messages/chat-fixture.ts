import { MessageState } from '@/core/message-state';
import { canonicalDid } from '@/lib/did';
import { storedMessageName } from '@/lib/received-values';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';

export const OWNER = canonicalDid('00000000000000000000000000000001');
export const PEER = canonicalDid('00000000000000000000000000000002');
/** A device of `PEER`. `OWN_DEVICE` belongs to `OWNER`. */
export const DEVICE = 'd1'.repeat(16);
export const OWN_DEVICE = 'e1'.repeat(16);

export const chat = (rest: Partial<Conversation> = {}): Conversation => ({
  ...{ id: 'c1', did: PEER, unread: 0, muted: false, messages: [], hasMore: false },
  ...rest,
});

/** The id of a message in the database. Short ones such as "m1" keep tests readable. */
export const rowId = (name: string): MessageRowId => storedMessageName(name);

/** A message whose place in the chat follows from `ts`. */
export const message = (id: string, ts: number, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id: rowId(id), ts, text: id, fromMe: false, order: { l: ts, c: 0, dev: DEVICE, seq: ts } },
  ...rest,
});

export function holding(...conversations: Conversation[]): MessageState {
  return Object.assign(new MessageState(), { conversations, ownerDid: OWNER, loaded: true });
}
