import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { countSync, timed } from '@/core/message-core';
import { chatKv } from '@/core/message-deps';
import { breathe } from '@/lib/breather';
import type { Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { traceKey } from '@/services/groups/keys/key-trace';
import { wireToGroupMessage } from '@/services/groups/wire/group-wire-message';
import { groupAddr } from '@/services/relay/addresses';
import { type HeldScan, pullGroupPages } from '@/services/relay/sync/group-page-pull';
import { cursorKeyOf, loadCursor, saveCursor } from '@/services/relay/sync/pull-cursors';
import { bytesToB64, hexToB64 } from '@/services/store/bytes';
import { receivedCursor } from '@/services/store/received-cursor';
import { resolveStoreForSession } from '@/services/store/store-route';
import {
  type PullCursor,
  type PullReply,
  pullMessages,
  type StoredMessage,
} from '@/services/store/stored-messages';
import type { Message } from '@/services/wire/relay-codec';
import { dbWrite } from '@/state/db/account-db';
import { createGroupDoubts } from './group-doubts';
import type { Doubt, GroupReader } from './intake';

const PAGE_SIZE = 50;
/**
 * How many pages one pull reads at most. The limit is high, because the newest messages come last,
 * and people want to see them after a long absence.
 */
const MAX_PAGES = 1000;

interface GroupPages {
  session: DeviceSession;
  groupId: string;
  /**
   * The user's signing key in a private group. It changes if they leave and join again. The next
   * pull then fetches again the messages whose keys were missing.
   */
  signPubHex?: string | undefined;
  reader: GroupReader;
  /**
   * Whether this device has left out messages because the store lied about a sender or a key.
   * Reading then begins again at the first of them.
   */
  goesBack: boolean;
  isActive(): boolean;
}

/**
 * Reads the group's new messages from the store. Fails if the user signs out or leaves the group
 * meanwhile.
 */
export async function readGroupPages(
  chats: Pick<MessageApi, 'isAllWritten' | 'beginMergeBatch' | 'endMergeBatch' | 'flushMergeBatch'>,
  { session, groupId, signPubHex, reader, goesBack, isActive }: GroupPages,
): Promise<void> {
  const { did } = session;
  const address = groupAddr(hexToBytes(groupId));
  const addressHex = bytesToHex(address);
  const scans = scanStore(did, addressHex, signPubHex);
  const doubts = createGroupDoubts(did, groupId, signPubHex);
  /**
   * Senders whose messages this pull has left out, for example because the store said that they
   * aren't members. The store may have lied. `finishWriting` saves this list and empties it.
   */
  const newDoubts: Doubt[] = [];
  let committed: PullCursor | undefined;
  const check = () => {
    if (!isActive()) throw new Error('group pull cancelled');
  };

  /**
   * Waits until the messages of a page are saved. Then notes whose messages were left out, for
   * example because the store said that the sender isn't a member, so that they can be read again
   * if it lied. Returns false while the disk is full: the messages are shown, but their page
   * doesn't count as read yet.
   */
  async function finishWriting(): Promise<boolean> {
    // Shows and saves the page's messages now, without waiting for other pulls that are still
    // running.
    chats.flushMergeBatch([]);
    await dbWrite(async () => {});
    const isWritten = await chats.isAllWritten();
    check();
    if (isWritten) {
      if (newDoubts.length > 0) traceKey('refused', groupId, { texts: newDoubts.length });
      await doubts.note(newDoubts.splice(0), committed);
    }
    return isWritten;
  }

  countSync('groups', 1);
  const store = await timed('groupResolve', () => resolveStoreForSession(address));
  if (goesBack) {
    await scans.forget();
    await doubts.goBack();
  }
  const [cursor, scan] = await Promise.all([loadCursor(did, addressHex), scans.load()]);
  committed = cursor;

  await pullGroupPages<Message, PullCursor>({
    ...{ cursor, scan, maxPages: MAX_PAGES, prefetch: true, revisit: reader.revisit },
    pageScope() {
      chats.beginMergeBatch();
      return () => chats.endMergeBatch();
    },
    async pull(startToPullIndex) {
      check();
      const ask = () => pullGroupPage(session, store, address, startToPullIndex);
      const reply = await timed('groupNetwork', ask);
      check();
      const messages = (reply.messages ?? []).flatMap(readStored);
      countSync('msgs', messages.length);
      reader.newPage();
      await reader.prepare(messages);
      return { messages, next: reply.maxPullIndex, end: reply.reachedEnd ?? false };
    },
    async process(message) {
      await breathe();
      check();
      const outcome = await timed('groupParse', () => reader.process(message));
      if (typeof outcome === 'string' || 'held' in outcome) return outcome;
      newDoubts.push(outcome.doubt);
      return 'done';
    },
    async commit(next) {
      if (!(await finishWriting())) return;
      await saveCursor(did, addressHex, next);
      committed = next;
    },
    async saveScan(next) {
      if (!(await finishWriting())) return;
      if (next || scans.isHolding()) traceKey('held', groupId, { epochs: next ? next.held : [] });
      await scans.save(next);
    },
  });
}

/** Reads a page of the group's messages from the store, beginning after `startToPullIndex`. */
export const pullGroupPage = (
  { did, deviceId }: DeviceSession,
  store: string,
  address: Uint8Array,
  startToPullIndex?: PullCursor,
): Promise<Partial<PullReply>> =>
  pullMessages(store, {
    did: bytesToB64(did16(did)),
    deviceId: hexToB64(deviceId),
    sessionId: bytesToB64(address),
    ...{ group: true, limit: PAGE_SIZE },
    ...(startToPullIndex && { startToPullIndex }),
  });

/**
 * Call this before deleting a chat. Otherwise later pulls would go back to messages that earlier
 * ones couldn't read or trust, and old messages would return to the chat.
 */
export async function leaveHeldPages(did: Did, groupId: string, signPubHex?: string) {
  const addressHex = bytesToHex(groupAddr(hexToBytes(groupId)));
  await createGroupDoubts(did, groupId, signPubHex).forget();
  const scans = scanStore(did, addressHex, signPubHex);
  const scan = await scans.load();
  if (!scan) return;
  await saveCursor(did, addressHex, scan.next);
  await scans.forget();
}

/** Whether messages were left in the store because their key is missing. */
export const hasHeldPages = async (did: Did, groupId: string, signPubHex?: string) =>
  !!(await scanStore(did, bytesToHex(groupAddr(hexToBytes(groupId))), signPubHex).load());

/**
 * Stores how far a pull has read beyond group messages whose keys are missing. The saved cursor
 * stays before these messages.
 */
function scanStore(did: Did, addressHex: string, signPubHex?: string) {
  const place = [cursorKeyOf(did, addressHex), 'keyscan', ...(signPubHex ? [signPubHex] : [])];
  const key = place.join('.');
  let stored: HeldScan<PullCursor> | undefined;

  return {
    /** Whether messages waited for a key when the scan was last loaded or saved. */
    isHolding: (): boolean => stored !== undefined,
    async load(): Promise<HeldScan<PullCursor> | undefined> {
      const scan = (await chatKv().get(key).catch(nothingIfDamaged)) as HeldScan<PullCursor> | null;
      stored = scan ?? undefined;
      return receivedCursor(scan?.next) && stored;
    },
    async save(scan: HeldScan<PullCursor> | undefined): Promise<void> {
      if (scan) await chatKv().set(key, scan);
      else if (stored) await chatKv().remove(key);
      stored = scan;
    },
    forget: (): Promise<void> => chatKv().remove(key),
  };
}

/**
 * Reads a stored message. Returns none if it is damaged, because an error here would block its
 * whole page for ever.
 */
function readStored(stored: StoredMessage): Message[] {
  try {
    return [wireToGroupMessage(stored)];
  } catch (error) {
    logFailure('[relay-service] 群存储消息无法解析,丢弃:')(error);
    return [];
  }
}
