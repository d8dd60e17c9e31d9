import { messageOf } from '@/lib/errors';
import type { ChatMessage } from './chat-records';
import { isFilledText } from './codecs/frame';
import { receivedPreview } from './link-preview';
import { receivedCall, receivedMeeting } from './received-records';

const MAX_SOURCES = 9;

/**
 * Fields that few messages have, and how each is read from the database. They are stored as JSON in
 * one column.
 */
const READERS = {
  pendingMediaUris: (value) => (isSourceList(value) ? value : undefined),
  mediaUri: readText,
  mediaSendSeq: (value) => (isSequenceNumber(value) ? value : undefined),
  covered: (value) => (value === 'delivered' || value === 'read' ? value : undefined),
  lookedFor: (value) => (value === true ? value : undefined),
  meeting: receivedMeeting,
  call: receivedCall,
  editedAt: (value) => (isTime(value) ? value : undefined),
  edits: (value) => (Array.isArray(value) ? value.filter(isEdit) : undefined),
  linkPreview: receivedPreview,
  originalText: readText,
  translatedFrom: readText,
} satisfies { [Name in keyof ChatMessage]?: (value: unknown) => ChatMessage[Name] | null };

export type MessagePayload = Pick<ChatMessage, keyof typeof READERS>;

/**
 * Puts the rarely used fields of a message into one JSON text. Returns null if the message has none
 * of them.
 */
export function packPayload(payload: MessagePayload): string | null {
  const members = collect((name) => payload[name]);
  return Object.keys(members).length > 0 ? JSON.stringify(members) : null;
}

/**
 * Reads the text that `packPayload` has made. Damaged fields are left out, so that the rest of the
 * message can still be shown.
 */
export function unpackPayload(stored: string | null | undefined): MessagePayload {
  if (!stored) return {};
  try {
    const members: Record<string, unknown> = Object(JSON.parse(stored));
    return collect((name) => READERS[name](members[name]));
  } catch (error) {
    console.warn('[db] 消息附件解析失败,按普通消息渲染:', messageOf(error));
    return {};
  }
}

/** Collects those of the fields for which `valueFor` returns a filled value. */
function collect(valueFor: (name: keyof MessagePayload) => unknown): MessagePayload {
  const names = Object.keys(READERS) as (keyof MessagePayload)[];
  const members = names.map((name) => [name, valueFor(name)]);
  return Object.fromEntries(members.filter(([, value]) => !isEmpty(value)));
}

const isEmpty = (value: unknown): boolean =>
  (value ?? '') === '' || (Array.isArray(value) && value.length === 0);

function readText(value: unknown): string | undefined {
  return isFilledText(value) ? value : undefined;
}

export const isSequenceNumber = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

/**
 * Whether the value is a list of local files. A single bad address makes the whole list invalid,
 * because an album must not lose a picture unnoticed.
 */
const isSourceList = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.length > 0 &&
  value.length <= MAX_SOURCES &&
  value.every((uri) => typeof uri === 'string' && isOwnFile(uri));

/** Accepts `file://` addresses, and relative ones that stay in the app's own media folders. */
const isOwnFile = (uri: string): boolean =>
  uri.startsWith('file://') ||
  (/^pending-(video|media)\//.test(uri) && !uri.split('/').includes('..'));

/** Whether the value is a time that JavaScript can make a date of. */
const isTime = (value: unknown): value is number =>
  typeof value === 'number' && Math.abs(value) <= 8.64e15;

const isEdit = (value: unknown): value is { text: string; ts: number } => {
  const { text, ts } = Object(value) as Record<string, unknown>;
  return typeof text === 'string' && isTime(ts);
};
