import { hexToBytes } from '@noble/hashes/utils.js';
import { pause } from '@/lib/wait';
import type { MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { groupAddr, type HlcStamp, hlcCompare, hlcEncode10 } from '@/services/relay/addresses';
import { b64ToHex } from '@/services/store/bytes';
import { resolveStoreForGroup } from '@/services/store/store-route';
import {
  encodeCursor,
  type PullCursor,
  type StoredMessage,
} from '@/services/store/stored-messages';
import { pullGroupPage } from './group-pages';

/** How much later than this phone the store may receive a text. */
const STORE_MS = 2000;
/** A high limit, because the store also keeps a receipt from each reader of a text. */
const MAX_PAGES = 200;
/** The limit for a text that waits to be sent again. */
const FEW_PAGES = 4;
const ANY_DEVICE = new Uint8Array(16);

/**
 * Finds the texts that a group's store has refused. These are taken out of the conversation, so
 * texts that the store may have forgotten aren't included. The store of a dissolved group needn't
 * keep anything.
 */
export async function findRefused<Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
): Promise<Text[]> {
  const missing = await findMissing(session, groupId, texts);
  if (missing.length === 0) return [];
  const readAfter = await openStore(session, groupId);
  const oldest = clockOf((await readAfter()).messages?.[0]);
  return oldest ? missing.filter((text) => hlcCompare(oldest, text) < 0) : [];
}

/** Whether the group's store certainly has a text. Fails if the store doesn't answer. */
export const isStored = async (
  session: DeviceSession,
  groupId: string,
  text: MessageOrder,
): Promise<boolean> => (await findStored(session, groupId, [text], FEW_PAGES)).length > 0;

/** Finds the texts that the group's store certainly has. Fails if the store doesn't answer. */
export async function findStored<Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
  maxPages = MAX_PAGES,
): Promise<Text[]> {
  const { names } = await missingFrom(session, groupId, texts, maxPages);
  return texts.filter((text) => !names.has(nameOf(text)));
}

/**
 * Finds the texts that the group's store doesn't have. Fails if the store's answer is incomplete.
 */
export async function findMissing<Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
): Promise<Text[]> {
  let missing = [...texts];
  for (const ms of [0, STORE_MS]) {
    if (missing.length === 0) break;
    await pause(ms);
    const { names, isEnd } = await missingFrom(session, groupId, missing, MAX_PAGES);
    // If the search stops at the page limit, the texts count as kept.
    missing = missing.filter((text) => isEnd && names.has(nameOf(text)));
  }
  return missing;
}

/**
 * Finds the names of the texts that don't appear in the store, which sorts messages by their
 * clocks. `isEnd` is false if the search stopped at `maxPages`.
 */
async function missingFrom(
  session: DeviceSession,
  groupId: string,
  texts: readonly MessageOrder[],
  maxPages: number,
): Promise<{ names: ReadonlySet<string>; isEnd: boolean }> {
  const names = new Set(texts.map(nameOf));
  const sorted = [...texts].sort(hlcCompare);
  const [oldest, newest] = [sorted[0], sorted.at(-1)];
  if (!oldest || !newest) return { names, isEnd: true };
  const readAfter = await openStore(session, groupId);
  let cursor: PullCursor | undefined = encodeCursor(hlcEncode10(oldest), ANY_DEVICE, 0);
  for (let page = 0; page < maxPages; page += 1) {
    const reply = await readAfter(cursor);
    for (const { messageId } of reply.messages ?? []) {
      const { senderDeviceId = '', senderSeq = 0 } = messageId ?? {};
      names.delete(nameOf({ dev: b64ToHex(senderDeviceId), seq: Number(senderSeq) }));
    }
    const last = clockOf(reply.messages?.at(-1));
    const isPast = last && hlcCompare(last, newest) > 0;
    if (reply.reachedEnd || isPast || names.size === 0) return { names, isEnd: true };
    cursor = reply.maxPullIndex;
    if (!cursor) throw new Error('the store has given half an answer');
  }
  return { names, isEnd: false };
}

/** Returns a function that reads the page after a cursor, or the first page. */
async function openStore(session: DeviceSession, groupId: string) {
  const address = groupAddr(hexToBytes(groupId));
  const store = await resolveStoreForGroup(address);
  return (cursor?: PullCursor) => pullGroupPage(session, store, address, cursor);
}

/** Undefined if the store doesn't tell the message's clock. */
function clockOf(message: StoredMessage | undefined): HlcStamp | undefined {
  const { physicalTime, logicalCounter: c = 0 } = message?.hlc ?? {};
  return physicalTime ? { l: Number(physicalTime), c } : undefined;
}

const nameOf = ({ dev, seq }: Pick<MessageOrder, 'dev' | 'seq'>): string =>
  `${dev.toLowerCase()}:${seq}`;
