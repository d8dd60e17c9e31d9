import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { storedMessageName } from '@/lib/received-values';
import { primitives } from '@/platform/primitives';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';

/**
 * Identifies a message by its sending device and number. In private groups, `deviceHex` is the
 * sender's signing key.
 */
export interface MessageAnchor {
  deviceHex: string;
  seq: number;
}

/**
 * Reads the device and number from a message's id. Returns null for other ids, such as those of
 * unsent messages and of calls.
 */
export function anchorFromLocalId(id: MessageRowId): MessageAnchor | null {
  const name = canonicalIdOf(id);
  const colon = name.lastIndexOf(':');
  const seq = Number(name.slice(colon + 1));
  return colon > 0 && Number.isSafeInteger(seq) && seq > 0
    ? { deviceHex: name.slice(0, colon), seq }
    : null;
}

/**
 * An id that stays the same while the message is shown. Its row id changes when it is sent, which
 * must not close a menu or picture that the user has opened on it.
 */
export const lastingIdOf = ({ begunAs, id }: ChatMessage): MessageRowId => begunAs ?? id;

/** The current version of the message, or the given one if the list no longer has it. */
export const latestOf = (messages: readonly ChatMessage[], message: ChatMessage): ChatMessage =>
  messages.find((entry) => lastingIdOf(entry) === lastingIdOf(message)) ?? message;

/** The original text, without edits. */
export const sourceTextOf = ({ edits, text }: Pick<ChatMessage, 'edits' | 'text'>): string =>
  edits?.[0]?.text ?? text;

const sha256Hex = (text: string): string => bytesToHex(primitives.sha256(utf8ToBytes(text)));

/**
 * Returns the id for a message in a private group. If its sender has already used its number for
 * another text, "~" and the hash of the new text are added, so that both are kept.
 */
export function privacyMessageRowId(
  canonicalId: MessageRowId,
  text: string,
  existing: ChatMessage | undefined,
): MessageRowId {
  const isTaken = existing && !existing.undecryptable && sourceTextOf(existing) !== text;
  return isTaken ? idWithTextHash({ id: canonicalId, text }) : canonicalId;
}

/**
 * The id of a message in a normal group. If another member's message has it already, the hash of
 * the text is added. Otherwise a member could block others' messages by using their next numbers.
 */
export function groupMessageRowId(
  canonicalId: MessageRowId,
  message: Authored & { text: string },
  existing: ChatMessage | undefined,
): MessageRowId {
  const isTaken = existing && !existing.undecryptable && authorOf(existing) !== authorOf(message);
  return isTaken ? idWithTextHash({ id: canonicalId, text: message.text }) : canonicalId;
}

export type Authored = Partial<Pick<ChatMessage, 'fromMe' | 'senderDid'>>;

/** The author of a message in a normal group. Undefined for lines that the app wrote itself. */
export const authorOf = ({ fromMe, senderDid }: Authored): string | undefined =>
  fromMe ? 'me' : senderDid;

export const withTextHash = (name: string, text: string): string => `${name}~${sha256Hex(text)}`;

export const idWithTextHash = (message: Pick<ChatMessage, 'id' | 'text' | 'edits'>): MessageRowId =>
  storedMessageName(withTextHash(message.id, sourceTextOf(message)));

/**
 * The id to use for `message` if `existing` has the same id already. If they are different
 * messages, the hash of the text is added.
 */
export const freeRowId = (message: ChatMessage, existing: ChatMessage): MessageRowId =>
  /^[0-9a-f]{64}:\d+$/.test(message.id)
    ? privacyMessageRowId(message.id, sourceTextOf(message), existing)
    : groupMessageRowId(message.id, message, existing);

/** Returns the id without the hash that this device adds if two messages have the same id. */
export const canonicalIdOf = (id: MessageRowId): MessageRowId =>
  storedMessageName(id.split('~', 1)[0] ?? id);

/**
 * Whether others know this message by `id`. If two messages have the same id, each device adds the
 * hash of the text to the one that arrived there last.
 */
export const answersTo = (
  message: Pick<ChatMessage, 'id' | 'text' | 'edits'>,
  id: string,
): boolean =>
  message.id === id ||
  message.id.startsWith(`${id}~`) ||
  (id.startsWith(`${message.id}~`) && idWithTextHash(message) === id);

/**
 * Whether several messages of a private group share this id, so that nobody can tell which one is
 * meant.
 */
export const ambiguousPrivacyAnchor = (conversation: Conversation, anchor: MessageRowId): boolean =>
  conversation.kind === 'privacy' &&
  conversation.messages.some(({ id }) => id.startsWith(`${anchor}~`));

/**
 * Caches the results of `privacyReadReference`, by which read receipts name a message. A message
 * that changes becomes a new object, so its result is computed again.
 */
const readReferences = new WeakMap<ChatMessage, { reference: string | undefined }>();

/**
 * Identifies a message of a private group together with its text, so that a receipt can't
 * acknowledge another text with the same number. Undefined for messages without receipts.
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
