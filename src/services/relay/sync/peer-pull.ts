import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { timed, timedSync } from '@/core/message-core';
import type { Did } from '@/lib/did';
import { limitTime } from '@/lib/limit-time';
import { pause } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { MessageDispatcher } from '@/services/relay/dispatch/message-dispatcher';
import type { InboundRecovery } from '@/services/relay/inbound/inbound-recovery';
import type { InboundJournal } from '@/services/relay/inbound/journal/inbound-journal';
import type { OwedMessages } from '@/services/relay/inbound/journal/owed-messages';
import { type MergePorts, mergeMessages } from '@/services/relay/inbound/merge-messages';
import { type OpenPage, withOpenPage } from '@/services/relay/inbound/open-pages';
import { waitsForKeys } from '@/services/relay/inbound/protocol-policy';
import type { RealtimeIngress } from '@/services/relay/inbound/realtime-ingress';
import { type RelayEnvelope, senderAddress } from '@/services/relay/inbound/relay-envelope';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { hasWrapForDevice } from '@/services/relay/wire-bundle';
import { messageKind } from '@/services/wire/message-kinds';
import { receiveOnce } from './receive-once';

/**
 * How many pages one pull reads at most. The limit is high, because the newest messages come last,
 * and a new device may find years of messages and receipts.
 */
const MAX_PAGES = 1000;

/**
 * The pause before a page is fetched again whose messages wait for a missing one. Meanwhile the
 * missing message may come from the relay, or with another peer's messages.
 */
const HELD_MS = 250;

/**
 * How often one pull fetches the same page at most, in case its messages never stop waiting. A
 * missing message is normally given up after two more attempts.
 */
const MAX_HELD = 200;

/**
 * How long the code for calls may take for a signal that is handled before its turn. Meanwhile, the
 * session lock is held and nothing else can be decrypted.
 */
const CALL_MS = 1000;

export interface PeerPullPorts extends MergePorts {
  account: Pick<RunningAccount, 'session' | 'deps' | 'sameAccount' | 'waitForBlockList'>;
  dispatcher: MessageDispatcher;
  ingress: Pick<RealtimeIngress, 'fireDelivered'>;
  journal: Pick<
    InboundJournal,
    'journalFor' | 'replayDecrypted' | 'mergeGuarded' | 'openSettlement'
  >;
  owed: Pick<OwedMessages, 'keepsAny' | 'sweepTerminal'>;
  recovery: Pick<InboundRecovery, 'retryPending' | 'escapeRounds' | 'catchUp'>;
  /** Adds to the number of messages that this sync has fetched. */
  noteMerged(count: number): void;
}

type PageOutcome = 'more' | 'held' | 'end' | 'over';

/**
 * Adds a peer's messages that wait in the journal to the chat, and then fetches those in the store.
 * Returns true if the store has no more.
 */
export async function pullPeerPages(
  ports: PeerPullPorts,
  peer: Did,
  ownDid: Uint8Array,
  priority: 'high' | undefined,
  isStillNeeded: () => boolean,
): Promise<boolean> {
  const { account, ingress, journal, owed, recovery } = ports;
  const session = account.session();
  if (!session || !(await account.waitForBlockList(session))) return false;
  const journalled = [
    async () => ingress.fireDelivered(await journal.replayDecrypted(peer, ownDid, session)),
    // Before old messages are given up, they are tried once more. Some only wait for their sender's
    // keys, and the app may not have run for weeks.
    () => timed('retryPending', () => recovery.retryPending(peer, ownDid)),
    () => owed.sweepTerminal(peer),
  ];
  for (const takeIn of (await owed.keepsAny(peer)) ? journalled : []) {
    if (account.sameAccount(session)) await takeIn();
  }
  if (!account.sameAccount(session)) return false;
  const pages = { more: 0, held: 0 };
  while (pages.more < MAX_PAGES && pages.held <= MAX_HELD && isStillNeeded()) {
    const outcome = await withOpenPage(
      [peer],
      (page): Promise<PageOutcome> => pullPage(ports, peer, ownDid, session, priority, page),
    );
    if (outcome === 'end' || outcome === 'over') return outcome === 'end';
    if (outcome === 'more') pages.held = 0;
    pages[outcome] += 1;
    // If a message is missing, the page is fetched again after a short pause. The missing message
    // is only given up after several attempts, and no other pull may come for a long time.
    if (outcome === 'held') await pause(HELD_MS);
    if (!account.sameAccount(session)) return false;
  }
  return false;
}

async function pullPage(
  ports: PeerPullPorts,
  peer: Did,
  ownDid: Uint8Array,
  session: DeviceSession,
  priority: 'high' | undefined,
  page: OpenPage,
): Promise<PageOutcome> {
  const write = ports.journal.journalFor(session);
  const { messages, nextCursor, reachedEnd, isHeld, aborted } = await receiveOnce({
    selfDid: session.did,
    peerDid: peer,
    deviceId: hexToBytes(session.deviceId),
    deps: ports.account.deps(),
    priority,
    journal(...batch) {
      page.noteOpened();
      return write(...batch);
    },
    onCallSignal: (signal) => mergeCall(ports, signal, ownDid, session),
  });
  await page.turn();
  if (!ports.account.sameAccount(session)) return 'over';
  ports.noteMerged(messages.length + (aborted ? 1 : 0));
  console.log('[pull-diag] peer=', peer.slice(7, 15), '拉到', messages.length, '条');
  for (const message of messages) noteOpened(ports, message, ownDid, session.deviceId);

  const merged = await timed('merge', () => mergeMessages(ports, messages, ownDid, session));
  if (merged === 'over') return 'over';
  // Whether to try again soon, because messages wait for a server's answer or a sender's keys. The
  // next sync may be hours away.
  const isWaiting =
    merged === 'some' || messages.some(({ failReason }) => waitsForKeys(failReason));
  if (isWaiting) ports.recovery.catchUp(peer);
  timedSync('delivered', () => ports.ingress.fireDelivered(messages));
  if (isHeld) return 'held';
  if (reachedEnd) return 'end';
  return nextCursor === undefined ? 'over' : 'more';
}

/**
 * Hands a call signal to the code for calls before the signal's turn. Gives up after a short time,
 * because that code may wait for the session lock, which is held here. The signal is then handed
 * over again with the rest of its page, and ignored if it was handled meanwhile.
 */
async function mergeCall(
  ports: PeerPullPorts,
  signal: RelayEnvelope,
  ownDid: Uint8Array,
  session: DeviceSession,
): Promise<void> {
  if (!ports.account.sameAccount(session)) throw new Error('account changed');
  const merged = ports.dispatcher.mergeDecrypted(signal, ownDid, 'store');
  await limitTime(merged, CALL_MS, () => new Error('call signal is still being handled'));
}

function noteOpened(
  ports: PeerPullPorts,
  message: RelayEnvelope,
  ownDid: Uint8Array,
  ownDeviceHex: string,
): void {
  const { messageType, sender, deviceId, bundle, plaintext } = message;
  if (messageKind(messageType).isFailureIgnored) return;
  const isOwn = equals(sender, ownDid);
  if (plaintext) ports.recovery.escapeRounds.delete(senderAddress(message));
  console.log(
    ...['[pull-diag]  ', isOwn ? '★自己发的(自同步)' : '对端发的'],
    ...['sndDev=', bytesToHex(deviceId).slice(0, 8)],
    ...['hasMyWrap=', hasWrapForDevice(bundle, ownDeviceHex), 'decrypted=', Boolean(plaintext)],
  );
}
