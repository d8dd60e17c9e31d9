import { CodedError, hasCode, logFailure } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { receivedInteger } from '@/lib/received-values';
import { envelopeFromMessage } from '@/services/relay/inbound/relay-envelope';
import {
  type Bundle,
  decodeBundle,
  type HelloParams,
  type Message,
} from '@/services/wire/relay-codec';
import { checkListCost, inBackgroundLane, noteListPage } from './background-lane';
import { b64ToBytes, bytesToB64 } from './bytes';
import { parseMsgType } from './message-type-names';
import { postProto } from './post-proto';
import { cursorBehind, isFarAhead, receivedCursor } from './received-cursor';

/** A place among a chat's messages in the store: a pull returns those that come after it. */
export interface PullCursor {
  hlc: string;
  senderDeviceId: string;
  senderSeq: string;
}

/** Asks a store for a page of messages. Bytes are in base64, here and in the following types. */
export interface PullRequest {
  /** The DID of the signed-in identity. */
  did: string;
  deviceId: string;
  /** The store keeps each chat under a hash, made by `sessionAddr` or `groupAddr`. */
  sessionId: string;
  group?: true;
  limit: number;
  startToPullIndex?: PullCursor;
}

export interface PullReply {
  messages: StoredMessage[];
  maxPullIndex: PullCursor;
  /** Whether the store has no messages after this page. */
  reachedEnd: boolean;
}

export interface ReactionsRequest {
  /**
   * The id of the message whose reactions are requested: the sending device in 16 bytes, followed
   * by the sequence number in 8.
   */
  targetMsgId: string;
  addr: string;
  /** "s" for a conversation, "g" for a group. */
  scope: 's' | 'g';
}

/**
 * A relay message in JSON. 64-bit numbers are decimal texts. Fields that are empty or 0 may be
 * missing.
 */
export interface StoredMessage {
  sender?: string;
  receiver?: string;
  messageId?: { senderDeviceId?: string; senderSeq?: string; groupId?: string };
  hlc?: { physicalTime?: string; logicalCounter?: number };
  timestamp?: string;
  serverTimestamp?: string;
  messageType?: string | number;
  helloParams?: { ik?: string; spk?: string; opk?: string };
  messageHash?: string;
  ackMarks?: { senderDeviceId?: string; watermarkSeq?: string }[];
  messageContent?: string;
}

/**
 * How many messages to request after a page was too long or came too late. Several pulls may share
 * a slow connection.
 */
const FEWEST = 10;
const QUICK_MS = 2000;
let mostOnPage = Number.POSITIVE_INFINITY;

/**
 * The store tells the app after which message to read on. If that message is dated further in the
 * future than this and nothing comes after it, the app asks for it, because the store may have made
 * it up. Smaller differences come from the devices' clocks.
 */
const CLOCKS_DIFFER_MS = 60_000;

/**
 * Cursors that lie in the future but are right, because the store has a message there. Each entry
 * consists of the chat's `sessionId` and the cursor's time.
 */
const confirmed = new Set<string>();

/** Reads the page after a cursor. Fails while the chat rests, because its store has always had more. */
export async function pullMessages(
  baseUrl: string,
  request: PullRequest,
): Promise<Partial<PullReply>> {
  checkListCost(baseUrl, request.sessionId);
  const reply = await inBackgroundLane(baseUrl, () => pullPlausible(baseUrl, request));
  const { messages = [], reachedEnd } = reply;
  const isLast = reachedEnd === true || messages.length === 0;
  noteListPage(baseUrl, request.sessionId, { entries: messages.length, isLast });
  return reply;
}

/**
 * Reads the page after a cursor. A cursor in the future is right if the sender of its message has a
 * wrong clock. But a store may also have made it up, and then no new message would ever be found
 * after it. So if the page is empty and the store has no message at the cursor, the chat is read
 * from its beginning.
 */
async function pullPlausible(baseUrl: string, request: PullRequest): Promise<Partial<PullReply>> {
  const reply = await pullPage(baseUrl, request);
  const { startToPullIndex: cursor, ...fromBeginning } = request;
  if (!cursor || reply.messages?.length || !isFarAhead(cursor, CLOCKS_DIFFER_MS)) return reply;

  const place = `${request.sessionId} ${cursor.hlc}`;
  if (confirmed.has(place)) return reply;
  const justBefore = { hlc: cursor.hlc, senderDeviceId: NO_DEVICE, senderSeq: '0' };
  const there = await pullPage(baseUrl, { ...request, limit: 1, startToPullIndex: justBefore });
  if (!there.messages?.length) return pullPage(baseUrl, fromBeginning);
  confirmed.add(place);
  return reply;
}

/**
 * With this device id, a cursor stands before all messages of the same time, because stores order
 * those by device id.
 */
const NO_DEVICE = bytesToB64(new Uint8Array(16));

/**
 * An answer with more messages than this is refused. The app never asks for so many, and decrypting
 * thousands at once would halt it for many seconds.
 */
const MOST_MESSAGES = 200;

/**
 * How many empty pages one pull follows, and for how long. A store may answer with empty pages for
 * ever.
 */
const MOST_EMPTY_PAGES = 100;
const EMPTY_PAGES_MS = 10_000;

/**
 * Fetches the next page that has messages. A store that searches only a part of its data for each
 * request may answer with an empty page, and say where to go on. Such a place isn't part of the
 * result, because nothing shows that it is right: the next pull begins at the last known message.
 */
async function pullPage(baseUrl: string, request: PullRequest): Promise<Partial<PullReply>> {
  const { startToPullIndex: before } = request;
  const begunAt = nowMonotonic();
  let from = before;
  for (let pages = 1; ; pages += 1) {
    const place = from && { startToPullIndex: from };
    const { maxPullIndex, ...reply } = await askForPage(baseUrl, { ...request, ...place });
    if (reply.messages?.length) {
      const cursor = cursorBehind({ ...reply, maxPullIndex }, before);
      // A store may begin with the message at the cursor. If no other follows, this is the end,
      // whatever the store says: the next page would be the same.
      const isEnd = cursor && isSamePlace(cursor, before);
      return {
        ...reply,
        ...(cursor && { maxPullIndex: cursor }),
        ...(isEnd && { reachedEnd: true }),
      };
    }
    const next = reply.reachedEnd ? undefined : receivedCursor(maxPullIndex);
    const isLast = pages > MOST_EMPTY_PAGES || nowMonotonic() - begunAt > EMPTY_PAGES_MS;
    if (!next || isLast || isSamePlace(next, from)) return reply;
    from = next;
  }
}

async function askForPage(baseUrl: string, request: PullRequest): Promise<Partial<PullReply>> {
  const limit = Math.min(request.limit, mostOnPage);
  const askedAt = nowMonotonic();
  const page = postProto<PullReply>(baseUrl, '/v1/messages', { ...request, limit });
  const reply = await page.catch((error) => {
    const isTooMuch = hasCode(error, 'ERR_TIMEOUT') || hasCode(error, 'ERR_ANSWER_TOO_LONG');
    if (isTooMuch) mostOnPage = FEWEST;
    throw error;
  });
  if ((reply.messages?.length ?? 0) > MOST_MESSAGES) {
    throw new CodedError('ERR_ANSWER_TOO_LONG', 'The store has sent too many messages');
  }
  // Whether the store is fast enough for longer pages. The last page doesn't tell, because it may
  // be quick only because it is short.
  const isQuick = !reply.reachedEnd && nowMonotonic() - askedAt < QUICK_MS;
  if (isQuick) mostOnPage = Math.max(mostOnPage, 2 * limit);
  return reply;
}

const isSamePlace = (one: PullCursor, other: PullCursor | undefined): boolean =>
  one.hlc === other?.hlc &&
  one.senderDeviceId === other.senderDeviceId &&
  one.senderSeq === other.senderSeq;

export async function listReactions(
  baseUrl: string,
  request: ReactionsRequest,
): Promise<readonly StoredMessage[]> {
  const { reactions } = await inBackgroundLane(baseUrl, () =>
    postProto<{ reactions?: unknown }>(baseUrl, '/v1/reactions/list', request),
  );
  return Array.isArray(reactions) ? reactions : [];
}

/** A cursor after the given message. `hlc` is the message's clock in 10 bytes. */
export const encodeCursor = (hlc: Uint8Array, deviceId: Uint8Array, seq: number): PullCursor => ({
  hlc: bytesToB64(hlc),
  senderDeviceId: bytesToB64(deviceId),
  senderSeq: `${seq}`,
});

/**
 * Reads 1:1 messages. Damaged ones are left out, because an error would block their page for ever.
 */
export const readPulled = (messages: readonly StoredMessage[] = []) =>
  messages.flatMap((message) => {
    try {
      return [parsePulled(message)];
    } catch (error) {
      logFailure('[pull] a damaged message is left out:')(error);
      return [];
    }
  });

/** Decodes a 1:1 message. Fails if it is damaged. */
export function parsePulled(stored: StoredMessage) {
  const { messageHash, ackMarks, ...message } = messageOf({ ...stored, messageContent: '' });
  const bundle = bundleOf(stored.messageContent);
  return { ...envelopeFromMessage(message), bundle, messageHash, ackMarks };
}

/**
 * Reads the message that a store describes. Stores return neither the references to other messages
 * nor the mention of all members. Fails if the message is damaged.
 */
export function messageOf(stored: StoredMessage): Message {
  const { messageId, hlc, helloParams, messageHash, ackMarks } = stored;
  return {
    messageContent: bytesOf(stored.messageContent),
    sender: bytesOf(stored.sender),
    receiver: bytesOf(stored.receiver),
    timestamp: numberOf(stored.timestamp),
    serverTimestamp: numberOf(stored.serverTimestamp),
    messageId: {
      senderDeviceId: bytesOf(messageId?.senderDeviceId),
      senderSeq: numberOf(messageId?.senderSeq),
      groupId: bytesOf(messageId?.groupId),
    },
    hlc: {
      physicalTime: numberOf(hlc?.physicalTime),
      logicalCounter: numberOf(hlc?.logicalCounter),
    },
    messageType: parseMsgType(stored.messageType),
    ...(helloParams && { helloParams: helloOf(helloParams) }),
    ...(messageHash !== undefined && { messageHash: bytesOf(messageHash) }),
    ...(ackMarks?.length && {
      ackMarks: ackMarks.map(({ senderDeviceId, watermarkSeq }) => ({
        senderDeviceId: bytesOf(senderDeviceId),
        watermarkSeq: numberOf(watermarkSeq),
      })),
    }),
  };
}

/** Reads a number from a store's answer. Fails if it is negative, too large or no integer. */
function numberOf(value: unknown = 0): number {
  const number = receivedInteger(value);
  if (number === undefined) throw new CodedError('ERR_WIRE_FORMAT', 'a number out of range');
  return number;
}

const bytesOf = (text = ''): Uint8Array => b64ToBytes(text);

function helloOf({ ik, spk, opk }: NonNullable<StoredMessage['helloParams']>): HelloParams {
  return {
    ...(ik !== undefined && { ik: bytesOf(ik) }),
    ...(spk !== undefined && { spk: bytesOf(spk) }),
    ...(opk !== undefined && { opk: bytesOf(opk) }),
  };
}

/**
 * Decodes the content of a message. Damaged content counts as empty. The message is then treated
 * like any other that can't be decrypted. An error would make `readPulled` leave it out unnoticed.
 */
function bundleOf(content?: string): Bundle {
  try {
    return decodeBundle(bytesOf(content));
  } catch {
    return decodeBundle(new Uint8Array());
  }
}
