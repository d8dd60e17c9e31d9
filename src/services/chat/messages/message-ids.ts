import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';

/** Names a message by the device that sent it, or in private groups by the sender's signing key. */
export interface MessageAnchor {
  deviceHex: string;
  seq: number;
}

/** Null for ids that no peer knows, such as those of messages on their way and of calls. */
export function anchorFromLocalId(id: MessageRowId): MessageAnchor | null {
  const colon = id.lastIndexOf(':');
  const seq = Number(id.slice(colon + 1));
  return colon > 0 && Number.isSafeInteger(seq) && seq > 0
    ? { deviceHex: id.slice(0, colon), seq }
    : null;
}

/**
 * Names a message for as long as it is shown. Its own id changes when it is sent, which must not close
 * what people have opened of it meanwhile.
 */
export const lastingIdOf = ({ begunAs, id }: ChatMessage): MessageRowId => begunAs ?? id;

/** The message as it is now, as long as it is there. */
export const latestOf = (messages: readonly ChatMessage[], message: ChatMessage): ChatMessage =>
  messages.find((entry) => lastingIdOf(entry) === lastingIdOf(message)) ?? message;

/** What edits leave alone. */
export const sourceTextOf = ({ edits, text }: Pick<ChatMessage, 'edits' | 'text'>): string =>
  edits?.[0]?.text ?? text;

const sha256Hex = (text: string): string => bytesToHex(primitives.sha256(utf8ToBytes(text)));

/**
 * A member of a private group can use a number twice, with different texts. The second one gets the
 * hash of its text behind "~", so that both are kept.
 */
export function privacyMessageRowId(
  canonicalId: MessageRowId,
  text: string,
  existing: ChatMessage | undefined,
): MessageRowId {
  const isTaken = existing && !existing.undecryptable && sourceTextOf(existing) !== text;
  return isTaken ? besideTaken({ id: canonicalId, text }) : canonicalId;
}

/**
 * In other groups a member can use the next number of somebody else's device. That mustn't keep out
 * what the other one writes.
 */
export function groupMessageRowId(
  canonicalId: MessageRowId,
  message: Authored & { text: string },
  existing: ChatMessage | undefined,
): MessageRowId {
  const isTaken = existing && !existing.undecryptable && authorOf(existing) !== authorOf(message);
  return isTaken ? besideTaken({ id: canonicalId, text: message.text }) : canonicalId;
}

export type Authored = Partial<Pick<ChatMessage, 'fromMe' | 'senderDid'>>;

/** Undefined for lines that the app wrote. */
export const authorOf = ({ fromMe, senderDid }: Authored): string | undefined =>
  fromMe ? 'me' : senderDid;

export const besideTaken = (message: Pick<ChatMessage, 'id' | 'text' | 'edits'>): MessageRowId =>
  `${message.id}~${sha256Hex(sourceTextOf(message))}`;

/** As above, for a message of any conversation. */
export const freeRowId = (message: ChatMessage, existing: ChatMessage): MessageRowId =>
  /^[0-9a-f]{64}:\d+$/.test(message.id)
    ? privacyMessageRowId(message.id, sourceTextOf(message), existing)
    : groupMessageRowId(message.id, message, existing);

/** The id that the message has among the members. */
export const canonicalIdOf = (id: MessageRowId): MessageRowId => id.split('~', 1)[0] ?? id;

/** Whether several messages go by this id, so that nobody can tell which one is meant. */
export const ambiguousPrivacyAnchor = (conversation: Conversation, anchor: MessageRowId): boolean =>
  conversation.kind === 'privacy' &&
  conversation.messages.some(({ id }) => id.startsWith(`${anchor}~`));

/** By message record, which is replaced whenever it changes. */
const readReferences = new WeakMap<ChatMessage, { reference: string | undefined }>();

/**
 * Names a message of a private group together with its text, so that a receipt can't acknowledge
 * another text under the same number. Undefined for what has no receipts.
 */
export function privacyReadReference(message: ChatMessage): string | undefined {
  const known = readReferences.get(message);
  if (known) return known.reference;
  const reference = computeReadReference(message);
  readReferences.set(message, { reference });
  return reference;
}

function computeReadReference(message: ChatMessage): string | undefined {
  if (message.undecryptable || message.system || message.meeting) return undefined;
  const anchor = canonicalIdOf(message.id);
  if (!/^[0-9a-f]{64}:[1-9]\d*$/.test(anchor)) return undefined;
  return sha256Hex(`${anchor}\0${sourceTextOf(message)}`);
}
