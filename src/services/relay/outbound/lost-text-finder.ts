import { bytesToHex } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import type { Conversation, MessageOrder } from '@/services/chat/chat-records';
import { isConfirmed, type LostTextFinder } from '@/services/chat/messages/lost-texts';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { sessionAddr } from '@/services/relay/addresses';
import { groupStoreReader } from '@/services/relay/groups/outbound/group-store-search';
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
 * down at that moment: their store has another one that has arrived, but never got them.
 */
export function createLostTextFinder(
  account: Pick<RunningAccount, 'session' | 'sameAccount'>,
): LostTextFinder {
  return async function findLost({ did, groupId, messages }, texts) {
    const session = account.session();
    if (!session || !account.sameAccount(session)) throw new Error('account changed');
    // In a private group, the first half of the user's signing key stands for the device.
    const identity = groupId ? await getGk(session.did, groupId) : null;
    const dev = identity ? bytesToHex(identity.sign.publicKey).slice(0, 32) : session.deviceId;
    const isOwn = (text: MessageOrder) => text.dev === dev;
    const own = texts.filter(isOwn);
    if (own.length === 0) return [];
    const arrived = messages.filter(isConfirmed).flatMap(({ order }) => order ?? []);
    const readStore = groupId ? groupStoreReader(session, groupId) : chatReader(session, did);
    const search = () => findIn(readStore, own, arrived.findLast(isOwn));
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
  arrived: MessageOrder | undefined,
): Promise<readonly MessageOrder[]> {
  const missing = await findMissingIn(readStore, texts, STORED_WITHIN_MS);
  if (missing.length === 0) return [];
  // If the store lacks even a message that has arrived, it has lost its data, or doesn't show this
  // device its own messages.
  if (arrived && (await findMissingIn(readStore, [arrived])).length > 0) return [];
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
