import { hexToBytes } from '@noble/hashes/utils.js';
import { pause } from '@/lib/wait';
import type { MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { groupAddr, hlcCompare, hlcEncode10 } from '@/services/relay/addresses';
import { b64ToHex } from '@/services/store/bytes';
import { resolveStoreForGroup } from '@/services/store/store-route';
import { encodeCursor, type PullCursor } from '@/services/store/stored-messages';
import { pullGroupPage } from './group-pages';

/**
 * How long to wait before the store is asked again for a missing text, which may still be on its
 * way.
 */
const STORE_MS = 2000;
/**
 * How many pages of a group's store are searched for texts that it may have refused. The limit is
 * high, because the store also keeps a receipt from each reader of a text.
 */
const MAX_PAGES = 200;
/**
 * How many pages of a group's store are searched for a single message, beginning at the time when
 * it was written. Only messages that were sent late lie further on.
 */
const FEW_PAGES = 4;
const ANY_DEVICE = new Uint8Array(16);

/**
 * Returns those of the given texts that the group's store has refused. Texts from before the
 * store's oldest message aren't returned, because the store may have had and deleted them.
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

/**
 * Whether the store has this group message. Can be wrongly false if the message reached the store
 * long after it was written. Fails if the store doesn't answer.
 */
export const isStored = async (
  session: DeviceSession,
  groupId: string,
  text: MessageOrder,
): Promise<boolean> => (await missingFrom(session, groupId, [text], FEW_PAGES)).names.size === 0;

/**
 * Returns those of `texts` that the group's store certainly has. Fails if the store doesn't answer.
 * Each text is looked for on its own, because weeks of other messages can lie between two of them.
 */
export async function findStored<Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
): Promise<Text[]> {
  const stored: Text[] = [];
  for (const text of texts) if (await isStored(session, groupId, text)) stored.push(text);
  return stored;
}

/**
 * Finds those of `texts` that the server which stores the group doesn't have. Fails if its answer
 * is incomplete.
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
    // If the search of the group's store stopped at the page limit, the messages that it hasn't
    // found may be on later pages, so none of them counts as missing.
    missing = missing.filter((text) => isEnd && names.has(nameOf(text)));
  }
  return missing;
}

/**
 * Returns those of the given messages that the server which stores the group doesn't have, each as
 * its device and number. The search goes on past newer messages, because the server puts a message
 * that arrives late behind them. `isEnd` is false if the search stopped at `maxPages`.
 */
async function missingFrom(
  session: DeviceSession,
  groupId: string,
  texts: readonly MessageOrder[],
  maxPages: number,
): Promise<{ names: ReadonlySet<string>; isEnd: boolean }> {
  const names = new Set(texts.map(nameOf));
  const [oldest] = [...texts].sort(hlcCompare);
  if (!oldest) return { names, isEnd: true };
  const readAfter = await openStore(session, groupId);
  let cursor: PullCursor | undefined = encodeCursor(hlcEncode10(oldest), ANY_DEVICE, 0);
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

/** Returns a function that reads the page of stored messages after a cursor, or the first page. */
async function openStore(session: DeviceSession, groupId: string) {
  const address = groupAddr(hexToBytes(groupId));
  const store = await resolveStoreForGroup(address);
  return (cursor?: PullCursor) => pullGroupPage(session, store, address, cursor);
}

const nameOf = ({ dev, seq }: Pick<MessageOrder, 'dev' | 'seq'>): string =>
  `${dev.toLowerCase()}:${seq}`;
