import { isEmoji } from '@/lib/emoji';
import { receivedDid, storedMessageName } from '@/lib/received-values';
import type { SqlValue } from '@/platform/database/database.types';
import type { ChatMessage } from '@/services/chat/chat-records';
import { isMediaPayload, parseMedia } from '@/services/chat/codecs/media-frame';
import { searchableText } from '@/services/chat/codecs/searchable-text';
import { MADE_HERE } from '@/services/chat/message-order';
import { packPayload, unpackPayload } from '@/services/chat/message-payload';
import { reactorKey } from '@/services/chat/reactions';
import { decodeBody, encodeBody } from '@/state/db/body-codec';

/** The columns that can change after a message is first written, with their values. */
export const changingColumnsOf = (message: ChatMessage) =>
  ({
    sender: message.senderDid ?? null,
    from_me: Number(message.fromMe),
    type: message.system ? 'system' : 'text',
    body: encodeBody(message.text),
    status: message.status ?? null,
    ts: message.ts,
    order_l: message.order?.l ?? null,
    order_c: message.order?.c ?? null,
    order_dev: message.order?.dev ?? null,
    order_seq: message.order?.seq ?? null,
    sent_seq: message.sentSeq ?? null,
    sent_dev: message.sentDev ?? null,
    undecryptable: Number(message.undecryptable ?? false),
    error: message.error ?? null,
    reactions: packReactions(message.reactions),
    payload: packPayload({
      ...message,
      pendingMediaUris: message.fromMe ? message.pendingMediaUris : undefined,
      mediaUri: isSingleVideo(message.text) ? message.mediaUri : undefined,
    }),
    search_text: searchableText(message.text),
    sender_sign_pub: message.senderSignPub ?? null,
    pseudonym: message.pseudonym ?? null,
  }) satisfies Record<string, SqlValue>;

/** A message as the database returns it. Nobody has checked its sender yet. */
export interface MessageRow
  extends Omit<ReturnType<typeof changingColumnsOf>, 'search_text' | 'sender'> {
  id: string;
  sender: string | null;
}

const EMPTY: ChatMessage = { id: storedMessageName(''), fromMe: false, text: '', ts: 0 };

/** The columns of a `MessageRow`. */
export const MESSAGE_COLUMNS = ['id', ...Object.keys(changingColumnsOf(EMPTY))].filter(
  (column) => column !== 'search_text',
);

/** Builds a row from the values of `MESSAGE_COLUMNS`, in the same order. */
export function messageRowOf(values: readonly unknown[]): MessageRow {
  const row: Record<string, unknown> = {};
  // The app's start waits for thousands of these calls. On phones, "for … of" takes three times as
  // long.
  MESSAGE_COLUMNS.forEach((name, place) => {
    row[name] = values[place];
  });
  return row as unknown as MessageRow;
}

export function messageOfRow(row: MessageRow): ChatMessage {
  const { pendingMediaUris, ...payload } = unpackPayload(row.payload);
  const fromMe = row.from_me !== 0;
  const reactions = unpackReactions(row.reactions);
  const senderDid = receivedDid(row.sender);
  return {
    id: storedMessageName(row.id),
    fromMe,
    text: decodeBody(row.body),
    // Earlier versions of the app also stored negative times, which can't be shown.
    ts: Math.max(row.ts, 0),
    ...(row.type === 'system' && { system: true }),
    ...payload,
    ...(fromMe && pendingMediaUris && sourcesOf(pendingMediaUris)),
    ...(senderDid && { senderDid }),
    ...(row.sender_sign_pub && { senderSignPub: row.sender_sign_pub }),
    ...(row.pseudonym && { pseudonym: row.pseudonym }),
    ...(row.status && { status: row.status }),
    ...(row.order_l !== null && {
      order: {
        l: row.order_l,
        c: row.order_c ?? 0,
        dev: row.order_dev ?? MADE_HERE,
        seq: row.order_seq ?? 0,
      },
    }),
    ...(row.sent_seq !== null && { sentSeq: row.sent_seq }),
    ...(row.sent_dev !== null && { sentDev: row.sent_dev }),
    ...(row.undecryptable !== 0 && { undecryptable: true }),
    ...(row.error !== null && { error: row.error }),
    ...(reactions && { reactions }),
  };
}

const sourcesOf = (uris: string[]) => ({
  pendingMediaUris: uris,
  mediaUri: uris[0],
  ...(uris.length > 1 && { mediaUris: uris }),
});

/**
 * Whether the message is a single video. Such a message keeps its local file, so that it can still
 * be played. Pictures are in a cache of their own.
 */
function isSingleVideo(text: string): boolean {
  const frame = isMediaPayload(text) ? parseMedia(text) : null;
  return frame?.mediaType === 'video' && !frame.items;
}

function packReactions(reactions: ChatMessage['reactions']): string | null {
  return reactions && Object.keys(reactions).length > 0 ? JSON.stringify(reactions) : null;
}

/**
 * Also reads the formats of former versions, where each person had a single emoji and no list, or
 * was there twice, with two spellings of their DID.
 */
function unpackReactions(stored: string | null): ChatMessage['reactions'] {
  const reactions = new Map<string, string[]>();
  for (const [by, value] of Object.entries(parseObject(stored))) {
    const reactor = reactorKey(by);
    const emojis = [value].flat().filter((entry) => typeof entry === 'string' && isEmoji(entry));
    const all = new Set([...(reactions.get(reactor) ?? []), ...emojis]);
    if (all.size > 0) reactions.set(reactor, [...all]);
  }
  return reactions.size > 0 ? Object.fromEntries(reactions) : undefined;
}

function parseObject(stored: string | null): object {
  try {
    const value: unknown = JSON.parse(stored ?? '{}');
    return typeof value === 'object' && !Array.isArray(value) ? (value ?? {}) : {};
  } catch {
    return {};
  }
}
