import { messageOf } from '@/lib/errors';
import type { ChatMessage } from './chat-records';
import { isFilledText } from './codecs/frame';
import { receivedPreview } from './link-preview';
import { receivedCall, receivedMeeting } from './received-records';

const MAX_SOURCES = 9;

/** Fields that few messages have. They are stored as JSON in one column. */
const MEMBERS = [
  'pendingMediaUris',
  'mediaUri',
  'mediaSendSeq',
  'meeting',
  'call',
  'editedAt',
  'edits',
  'linkPreview',
  'originalText',
  'translatedFrom',
] as const;

export type MessagePayload = Pick<ChatMessage, (typeof MEMBERS)[number]>;

/**
 * Puts the rarely used fields of a message into one JSON text. Returns null if the message has none
 * of them.
 */
export function packPayload(payload: MessagePayload): string | null {
  const members = MEMBERS.filter((name) => !isMissing(payload[name]));
  if (members.length === 0) return null;
  return JSON.stringify(Object.fromEntries(members.map((name) => [name, payload[name]])));
}

/**
 * Reads the text that `packPayload` has made. Damaged fields are left out, so that the rest of the
 * message can still be shown.
 */
export function unpackPayload(stored: string | null | undefined): MessagePayload {
  if (!stored) return {};
  try {
    return readMembers(Object(JSON.parse(stored)));
  } catch (error) {
    console.warn('[db] 消息附件解析失败,按普通消息渲染:', messageOf(error));
    return {};
  }
}

function readMembers(stored: Record<string, unknown>): MessagePayload {
  const { pendingMediaUris, mediaUri, mediaSendSeq, editedAt } = stored;
  const { originalText, translatedFrom } = stored;
  const meeting = receivedMeeting(stored.meeting);
  const call = receivedCall(stored.call);
  const linkPreview = receivedPreview(stored.linkPreview);
  const edits = Array.isArray(stored.edits) ? stored.edits.filter(isEdit) : [];
  return {
    ...(isSourceList(pendingMediaUris) && { pendingMediaUris }),
    ...(isFilledText(mediaUri) && { mediaUri }),
    ...(isSequenceNumber(mediaSendSeq) && { mediaSendSeq }),
    ...(meeting && { meeting }),
    ...(call && { call }),
    ...(isTime(editedAt) && { editedAt }),
    ...(edits.length > 0 && { edits }),
    ...(linkPreview && { linkPreview }),
    ...(isFilledText(originalText) && { originalText }),
    ...(isFilledText(translatedFrom) && { translatedFrom }),
  };
}

const isMissing = (value: unknown): boolean =>
  value === undefined || value === '' || (Array.isArray(value) && value.length === 0);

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
