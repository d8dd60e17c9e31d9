import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { countSync, timed } from '@/diagnostics/sync-timing';
import { bodyOf, type Did } from '@/lib/did';
import { did16 } from '@/services/e2ee/device-signer';
import { hlcEncode10, sessionAddr } from '@/services/relay/addresses';
import { type DecryptorDeps, warmPeerAccountIks } from '@/services/relay/decryptor';
import { noteReceiptArrival } from '@/services/relay/receipt-diagnostics';
import { receiptFailure, receiptTrace } from '@/services/relay/receipt-trace';
import { isOwnEcho } from '@/services/relay/wire-bundle';
import { bytesToB64 } from '@/services/store/bytes';
import { resolveStoreForSession, withRouteSelfHeal } from '@/services/store/store-route';
import {
  encodeCursor,
  type PullCursor,
  type PullReply,
  pullMessages,
  readPulled,
  type StoredMessage,
} from '@/services/store/stored-messages';
import { invalidateSwarmCache } from '@/services/store/swarm-lookup';
import { isReceiptType } from '@/services/wire/message-kinds';
import { orderAndDedup, sortByOrder } from './gate/envelope-order';
import { heldMessages } from './gate/inbound-gate';
import type { JournalMessages } from './receive-batch';
import { receivePage } from './receive-page';
import type { RelayEnvelope } from './relay-envelope';

const PAGE_MESSAGES = 50;

type Decrypt = (envelope: RelayEnvelope) => Uint8Array | null;

interface PullOptions {
  selfDid: Did;
  peerDid: Did;
  /** The id of this device. */
  deviceId: Uint8Array;
  /**
   * The keys and sessions that decrypt the messages. If this is null, nothing is decrypted, and the
   * next pull brings the same messages.
   */
  deps: DecryptorDeps | null;
  /**
   * Where the last pull ended. Without a cursor, the pull begins with the oldest message in the
   * store.
   */
  cursor?: PullCursor | undefined;
  limit?: number | undefined;
  priority?: 'high' | undefined;
  journal?: JournalMessages | undefined;
  /** Takes call signals that can't wait for earlier messages. */
  onCallSignal?: ((signal: RelayEnvelope) => Promise<void>) | undefined;
}

interface PullResult {
  messages: RelayEnvelope[];
  /** Where the next pull begins. Undefined if it has to begin where this one did. */
  nextCursor: PullCursor | undefined;
  /** Whether the store has no more messages. */
  reachedEnd: boolean;
  /** Whether messages of the page wait for an earlier one. The next pull brings them again. */
  isHeld?: true;
  /** The page couldn't be saved completely, so the next pull brings all of it again. */
  aborted?: true;
}

const SAME_AGAIN = { nextCursor: undefined, reachedEnd: false };

/** Fetches a page of the messages with a peer from the store, and decrypts them. */
export async function pullSession(options: PullOptions): Promise<PullResult> {
  const { selfDid, peerDid, deviceId, deps, priority } = options;
  const ownDid = did16(selfDid);
  const peer = bodyOf(peerDid);
  const mark = receiptTrace('pull', { peer: peer.slice(0, 12) });
  const reply = await fetchPage(options, mark);
  // A store may put messages from invented people into the chat. Looking up their account keys would
  // take two requests for each of them.
  const authors = [ownDid, did16(peerDid)];
  const envelopes: RelayEnvelope[] = readPulled(reply.messages).filter(({ sender }) =>
    authors.some((author) => equals(author, sender)),
  );
  for (const envelope of envelopes) noteReceiptArrival(envelope, 'store');
  countSync('pages', 1);
  countSync('msgs', envelopes.length);
  if (!deps) {
    return { messages: processParsed(envelopes, ownDid, null, deviceId), ...SAME_AGAIN };
  }

  const toOpen = envelopes.filter((envelope) => !isOwnEcho(envelope, ownDid, deviceId));
  await warmPeerAccountIks(deps, [...toOpen, ...heldMessages(peer)]);
  const page = { peer, reachedEnd: reply.reachedEnd === true };
  const { messages, pendingOnPage, isAborted } = await receivePage(envelopes, priority, {
    ...options,
    ...{ deps, ownDid, ownDeviceId: deviceId, page, mark },
  });
  if (isAborted) return { messages, ...SAME_AGAIN, aborted: true };
  if (!pendingOnPage) {
    return { messages, nextCursor: reply.maxPullIndex, reachedEnd: page.reachedEnd };
  }
  const nextCursor = cursorBefore(pendingOnPage, envelopes);
  return { messages, nextCursor, reachedEnd: false, isHeld: true };
}

async function fetchPage(
  { selfDid, peerDid, deviceId, cursor, limit = PAGE_MESSAGES }: PullOptions,
  mark: ReturnType<typeof receiptTrace>,
): Promise<Partial<PullReply>> {
  const [self, peer] = [did16(selfDid), did16(peerDid)];
  const address = sessionAddr(self, peer);
  const request = {
    did: bytesToB64(self),
    deviceId: bytesToB64(deviceId),
    sessionId: bytesToB64(address),
    limit,
    ...(cursor && { startToPullIndex: cursor }),
  };

  async function resolveStore(): Promise<string> {
    mark('resolve_start');
    const baseUrl = await timed('storeResolve', () => resolveStoreForSession(address));
    mark('resolve_done');
    return baseUrl;
  }

  async function pull(baseUrl: string): Promise<Partial<PullReply>> {
    mark('request_start');
    const reply = await timed('network', () => pullMessages(baseUrl, request));
    mark('request_done', { count: reply.messages?.length ?? 0 });
    return reply;
  }

  try {
    const forget = () => invalidateSwarmCache('session', bytesToHex(address));
    const reply = await withRouteSelfHeal(forget, resolveStore, pull);
    const names = [address, self, peer, deviceId].map((bytes) => bytesToHex(bytes).slice(0, 8));
    const [session, own, other, device] = names;
    console.log(
      ...['[pull] session=', session, 'self=', own, 'peer=', other, 'dev=', device],
      ...[cursor ? '(增量)' : '(从头)', '→ store 返回', reply.messages?.length ?? 0],
      ...['条, reachedEnd=', reply.reachedEnd],
    );
    return reply;
  } catch (error) {
    mark('failed', receiptFailure(error));
    throw error;
  }
}

/**
 * The cursor before the first message that waits for an earlier one, so that the next pull brings
 * it again.
 */
function cursorBefore(
  pending: ReadonlySet<RelayEnvelope>,
  envelopes: readonly RelayEnvelope[],
): PullCursor | undefined {
  const inOrder = sortByOrder(envelopes.filter(({ messageType }) => !isReceiptType(messageType)));
  const last = inOrder[inOrder.findIndex((envelope) => pending.has(envelope)) - 1];
  return last && encodeCursor(hlcEncode10(last.hlc), last.deviceId, last.seq);
}

/**
 * Decrypts all messages that can be decrypted now, without waiting for missing ones. Leaves out
 * repeats and messages from this device.
 */
export function processParsed(
  envelopes: readonly RelayEnvelope[],
  ownDid: Uint8Array,
  decrypt: Decrypt | null,
  ownDeviceId: Uint8Array | undefined,
): RelayEnvelope[] {
  const received = envelopes.filter((envelope) => !isOwnEcho(envelope, ownDid, ownDeviceId));
  return orderAndDedup(received).map((envelope) => ({
    ...envelope,
    plaintext: decrypt?.(envelope) ?? null,
  }));
}

export const processBatch = (
  messages: readonly StoredMessage[],
  ownDid: Uint8Array,
  decrypt: Decrypt | null,
  ownDeviceId: Uint8Array | undefined,
): RelayEnvelope[] => processParsed(readPulled(messages), ownDid, decrypt, ownDeviceId);
