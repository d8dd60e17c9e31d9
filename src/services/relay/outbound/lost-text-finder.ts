import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import type { Conversation, MessageOrder } from '@/services/chat/chat-records';
import type { ReceiptMark } from '@/services/chat/codecs/payloads';
import type { LostTextFinder } from '@/services/chat/messages/lost-texts';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { sessionAddr } from '@/services/relay/addresses';
import { groupStoreReader } from '@/services/relay/groups/messages/group-store-search';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { SentMessage } from '@/services/relay/plaintext-sender';
import {
  findMissingIn,
  type ReadStore,
  STORED_WITHIN_MS,
  withoutDeleted,
} from '@/services/relay/sync/missing-messages';
import { bytesToB64, hexToB64 } from '@/services/store/bytes';
import { resolveStoreForGroup } from '@/services/store/store-route';
import { pullMessages } from '@/services/store/stored-messages';

/** No store deletes messages that are newer than this. */
const KEPT_MS = 24 * 3_600_000;
/** The pauses before a store that hasn't answered is asked again. */
const PAUSES_MS = [5000, 30_000, 120_000];
const PAGE_SIZE = 50;

/**
 * Finds texts of this device that a relay has accepted and then lost, for example because it broke
 * down at that moment: their store has a later message, but never got them.
 */
export function createLostTextFinder(
  account: Pick<RunningAccount, 'session' | 'sameAccount'>,
): LostTextFinder {
  return async function findLost({ kind, did, groupId }, texts, arrived) {
    const session = account.session();
    if (!session) return [];
    // In private groups, the user's signing key stands for the device.
    const isOwn = ({ deviceHex }: ReceiptMark) =>
      kind === 'privacy' || deviceHex.toLowerCase() === session.deviceId;
    const { deviceHex = '', seq = 0 } = arrived.find(isOwn) ?? {};
    const dev = deviceHex.toLowerCase().slice(0, session.deviceId.length);
    const own = texts.filter((text) => text.dev === dev);
    const [first] = own;
    if (!first) return [];
    const readStore = groupId ? groupStoreReader(session, groupId) : chatReader(session, did);
    const search = () => findIn(readStore, own, { ...first, seq });
    for (const ms of PAUSES_MS) {
      const lost = await search().catch(logFailure('[relay-service] lost texts not looked for:'));
      if (lost) return lost;
      await pause(ms);
      if (!account.sameAccount(session)) throw new Error('account changed');
    }
    return search();
  };
}

/**
 * Whether a relay has accepted a message to this peer and then lost it. Before `STORED_WITHIN_MS`
 * have passed, it may still be on its way. This doesn't wait for it, because the messages to
 * hundreds of people may be looked for in turn. Fails if the store doesn't answer.
 */
export async function isMessageLost(
  session: DeviceSession,
  peer: Did,
  { seq, hlc }: SentMessage,
): Promise<boolean> {
  const message = { ...hlc, dev: session.deviceId, seq };
  return (await findMissingIn(chatReader(session, peer), [message], 0)).length > 0;
}

async function findIn(
  readStore: ReadStore,
  texts: readonly MessageOrder[],
  later: MessageOrder,
): Promise<readonly MessageOrder[]> {
  const missing = await findMissingIn(readStore, texts, STORED_WITHIN_MS);
  if (missing.length === 0) return [];
  // If the store lacks even the message that has arrived, it has lost its data, or doesn't show
  // this device its own messages.
  if ((await findMissingIn(readStore, [later])).length > 0) return [];
  const isNew = ({ l }: MessageOrder) => l > serverTimeNow() - KEPT_MS;
  const old = missing.filter((text) => !isNew(text));
  return [...missing.filter(isNew), ...(await withoutDeleted(readStore, old))];
}

/**
 * `resolveStoreForGroup` also knows the stores of other chats. Unlike `resolveStoreForSession`, it
 * never returns another store, which would lack all texts.
 */
function chatReader({ did, deviceId }: DeviceSession, peer: Conversation['did']): ReadStore {
  const own = did16(did);
  const address = sessionAddr(own, did16(peer));
  return async (startToPullIndex) =>
    pullMessages(await resolveStoreForGroup(address), {
      did: bytesToB64(own),
      deviceId: hexToB64(deviceId),
      sessionId: bytesToB64(address),
      limit: PAGE_SIZE,
      ...(startToPullIndex && { startToPullIndex }),
    });
}
