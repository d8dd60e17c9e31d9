import { pause } from '@/lib/wait';
import type { MessageOrder } from '@/services/chat/chat-records';
import { hlcCompare, hlcEncode10 } from '@/services/relay/addresses';
import { b64ToHex } from '@/services/store/bytes';
import { encodeCursor, type PullCursor, type PullReply } from '@/services/store/stored-messages';

/** Reads the page of a chat's stored messages after a cursor, or the first page. */
export type ReadStore = (after?: PullCursor) => Promise<Partial<PullReply>>;

/** Stores have a message at the latest this long after the relay has accepted it. */
export const STORED_WITHIN_MS = 5000;
/**
 * How long to wait before the store is asked again for a missing text, which may still be on its
 * way.
 */
const ASK_AGAIN_MS = 2000;
/**
 * How many pages of a chat's store are searched for missing texts. The limit is high, because the
 * store also keeps a receipt from each reader of a text.
 */
const MAX_PAGES = 200;
const ANY_DEVICE = new Uint8Array(16);

/**
 * Finds those of `texts` that the server which stores their chat doesn't have. Fails if its answer
 * is incomplete.
 */
export async function findMissingIn<Text extends MessageOrder>(
  readStore: ReadStore,
  texts: readonly Text[],
  waitMs = ASK_AGAIN_MS,
): Promise<Text[]> {
  let missing = [...texts];
  for (const ms of [0, waitMs]) {
    if (missing.length === 0) break;
    await pause(ms);
    const { names, isEnd } = await missingFrom(readStore, missing, MAX_PAGES);
    // If the search of the store stopped at the page limit, the messages that it hasn't found may
    // be on later pages, so none of them counts as missing.
    missing = missing.filter((text) => isEnd && names.has(nameOf(text)));
  }
  return missing;
}

/**
 * Returns those of the missing texts that the store never had. It may have had and deleted those
 * from before its oldest message.
 */
export async function withoutDeleted<Text extends MessageOrder>(
  readStore: ReadStore,
  missing: readonly Text[],
): Promise<Text[]> {
  if (missing.length === 0) return [];
  const [oldest] = (await readStore()).messages ?? [];
  const { physicalTime, logicalCounter: c = 0 } = oldest?.hlc ?? {};
  if (!physicalTime) return [];
  return missing.filter((text) => hlcCompare({ l: Number(physicalTime), c }, text) < 0);
}

/**
 * Returns those of the given messages that the server which stores their chat doesn't have, each as
 * its device and number. The search goes on past newer messages, because the server puts a message
 * that arrives late behind them. `isEnd` is false if the search stopped at `maxPages`.
 */
export async function missingFrom(
  readStore: ReadStore,
  texts: readonly MessageOrder[],
  maxPages: number,
): Promise<{ names: ReadonlySet<string>; isEnd: boolean }> {
  const names = new Set(texts.map(nameOf));
  const [oldest] = [...texts].sort(hlcCompare);
  if (!oldest) return { names, isEnd: true };
  let cursor: PullCursor | undefined = encodeCursor(hlcEncode10(oldest), ANY_DEVICE, 0);
  for (let page = 0; page < maxPages; page += 1) {
    const reply = await readStore(cursor);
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

const nameOf = ({ dev, seq }: Pick<MessageOrder, 'dev' | 'seq'>): string =>
  `${dev.toLowerCase()}:${seq}`;
