import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { oncePer } from '@/lib/once-per';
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

export type Authored = Partial<Pick<ChatMessage, 'fromMe' | 'senderDid'>>;

/** The author of a message in a normal group. Undefined for lines that the app wrote itself. */
export const authorOf = ({ fromMe, senderDid }: Authored): string | undefined =>
  fromMe ? 'me' : senderDid;

export const withTextHash = (name: string, text: string): string => `${name}~${sha256Hex(text)}`;

export const idWithTextHash = (message: Pick<ChatMessage, 'id' | 'text' | 'edits'>): MessageRowId =>
  storedMessageName(withTextHash(message.id, sourceTextOf(message)));

/**
 * Returns the id for a message in any chat. `existing` is the message that has this id already. If
 * it is from somebody else, the hash of the text is added. Otherwise a member of a group could block
 * others' messages by using their next numbers.
 */
export function freeRowId(
  message: Authored & Pick<ChatMessage, 'id' | 'text' | 'edits'>,
  existing: ChatMessage | undefined,
): MessageRowId {
  if (/^[0-9a-f]{64}:\d+$/.test(message.id)) {
    return privacyMessageRowId(message.id, sourceTextOf(message), existing);
  }
  const isTaken = existing && !existing.undecryptable && authorOf(existing) !== authorOf(message);
  return isTaken ? idWithTextHash(message) : message.id;
}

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
 * Identifies a message of a private group together with its text, so that a receipt can't
 * acknowledge another text with the same number. Undefined for messages without receipts.
 */
export const privacyReadReference = oncePer((message: ChatMessage): string | undefined => {
  if (message.undecryptable || message.system || message.meeting) return undefined;
  const anchor = canonicalIdOf(message.id);
  if (!/^[0-9a-f]{64}:[1-9]\d*$/.test(anchor)) return undefined;
  return sha256Hex(`${anchor}\0${sourceTextOf(message)}`);
});
