import { hexToBytes } from '@noble/hashes/utils.js';
import { pause } from '@/lib/wait';
import type { MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { groupAddr, hlcCompare, hlcEncode10 } from '@/services/relay/addresses';
import { b64ToHex } from '@/services/store/bytes';
import { resolveStoreForSession } from '@/services/store/store-route';
import { encodeCursor, type PullCursor } from '@/services/store/stored-messages';
import { pullGroupPage } from './group-pages';

/** A text may reach the store later than this phone. */
const STORE_MS = 2000;
const MAX_PAGES = 20;
const ANY_DEVICE = new Uint8Array(16);

/** Those of a group's texts that its store has refused. Fails when the store doesn't tell. */
export async function findRefused<Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
): Promise<Text[]> {
  let missing = [...texts];
  for (const ms of [0, STORE_MS]) {
    const [oldest] = [...missing].sort(hlcCompare);
    if (!oldest) break;
    await pause(ms);
    const kept = await namesSince(session, groupId, oldest);
    missing = missing.filter((text) => !kept.has(nameOf(text)));
  }
  return missing;
}

/** Names all messages from that place on. */
async function namesSince(
  session: DeviceSession,
  groupId: string,
  { l, c }: MessageOrder,
): Promise<ReadonlySet<string>> {
  const address = groupAddr(hexToBytes(groupId));
  const store = await resolveStoreForSession(address);
  const names = new Set<string>();
  let cursor: PullCursor | undefined = encodeCursor(hlcEncode10({ l, c }), ANY_DEVICE, 0);
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const reply = await pullGroupPage(session, store, address, cursor);
    for (const { messageId } of reply.messages ?? []) {
      const { senderDeviceId = '', senderSeq = 0 } = messageId ?? {};
      names.add(nameOf({ dev: b64ToHex(senderDeviceId), seq: Number(senderSeq) }));
    }
    cursor = reply.maxPullIndex;
    if (reply.reachedEnd || !cursor) return names;
  }
  throw new Error('too much has been said since');
}

const nameOf = ({ dev, seq }: Pick<MessageOrder, 'dev' | 'seq'>): string =>
  `${dev.toLowerCase()}:${seq}`;
