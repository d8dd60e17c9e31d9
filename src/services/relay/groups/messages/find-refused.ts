import { hexToBytes } from '@noble/hashes/utils.js';
import { pause } from '@/lib/wait';
import type { MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { groupAddr, hlcCompare, hlcEncode10 } from '@/services/relay/addresses';
import { b64ToHex } from '@/services/store/bytes';
import { resolveStoreForGroup } from '@/services/store/store-route';
import { encodeCursor, type PullCursor } from '@/services/store/stored-messages';
import { pullGroupPage } from './group-pages';

/** How much later than this phone the store may receive a text. */
const STORE_MS = 2000;
/** A high limit, because the store also keeps a receipt from each reader of a text. */
const MAX_PAGES = 200;
/** The limit for a text that waits to be sent again. */
const FEW_PAGES = 4;
const ANY_DEVICE = new Uint8Array(16);

/**
 * Finds the texts that a group's store has refused. These are removed from the conversation, so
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
  const [oldest] = (await readAfter()).messages ?? [];
  const { physicalTime, logicalCounter: c = 0 } = oldest?.hlc ?? {};
  if (!physicalTime) return [];
  return missing.filter((text) => hlcCompare({ l: Number(physicalTime), c }, text) < 0);
}

/** Whether the group's store certainly has a text. Fails if the store doesn't answer. */
export async function isStored(
  session: DeviceSession,
  groupId: string,
  text: MessageOrder,
): Promise<boolean> {
  const { names } = await missingSince(session, groupId, text, [nameOf(text)], FEW_PAGES);
  return names.size === 0;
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
    const [oldest] = [...missing].sort(hlcCompare);
    if (!oldest) break;
    await pause(ms);
    const wanted = missing.map(nameOf);
    const { names, isEnd } = await missingSince(session, groupId, oldest, wanted, MAX_PAGES);
    // If the search stops at the page limit, the texts count as kept.
    missing = missing.filter((text) => isEnd && names.has(nameOf(text)));
  }
  return missing;
}

/**
 * Finds which of the wanted names don't appear in the store after the given place. `isEnd` is false
 * if the search stopped at `maxPages`.
 */
async function missingSince(
  session: DeviceSession,
  groupId: string,
  { l, c }: MessageOrder,
  wanted: readonly string[],
  maxPages: number,
): Promise<{ names: ReadonlySet<string>; isEnd: boolean }> {
  const readAfter = await openStore(session, groupId);
  const names = new Set(wanted);
  let cursor: PullCursor | undefined = encodeCursor(hlcEncode10({ l, c }), ANY_DEVICE, 0);
  for (let page = 0; page < maxPages; page += 1) {
    const reply = await readAfter(cursor);
    for (const { messageId } of reply.messages ?? []) {
      const { senderDeviceId = '', senderSeq = 0 } = messageId ?? {};
      names.delete(nameOf({ dev: b64ToHex(senderDeviceId), seq: Number(senderSeq) }));
    }
    if (reply.reachedEnd || names.size === 0) return { names, isEnd: true };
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

const nameOf = ({ dev, seq }: Pick<MessageOrder, 'dev' | 'seq'>): string =>
  `${dev.toLowerCase()}:${seq}`;
