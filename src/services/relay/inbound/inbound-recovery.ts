import { bytesToHex } from '@noble/hashes/utils.js';
import { chatDiag } from '@/core/message-deps';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type * as Devices from '@/services/e2ee/device-session';
import { did16 } from '@/services/e2ee/device-signer';
import { loadPeerSeq } from '@/services/e2ee/ratchet-store';
import { type DecryptorDeps, warmPeerAccountIks } from '@/services/relay/decryptor';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { OfflinePulls } from '@/services/relay/sync/offline-pulls';
import { hasWrapForDevice } from '@/services/relay/wire-bundle';
import { messageKind } from '@/services/wire/message-kinds';
import { createCatchUp } from './catch-up';
import { createSessionReset, type SessionResetPorts } from './decrypt/session-reset';
import { heldMessages } from './gate/inbound-gate';
import type { PendingHead } from './journal/create-pending-inbound-dao';
import type { Journal } from './journal/open-journal';
import { type OwedMessages, seqsOf } from './journal/owed-messages';
import { decodeRow, duePending, retryPendingFor } from './journal/pending-retry';
import { type MergePorts, mergeMessages } from './merge-messages';
import { isCountable, waitsForKeys } from './protocol-policy';
import type { RealtimeIngress } from './realtime-ingress';
import {
  counterpartOf,
  journalIdOf,
  type PeerDeviceAddress,
  peerDeviceAddress,
  type RelayEnvelope,
  senderAddress,
} from './relay-envelope';

/**
 * The encrypted session with a device counts as broken after `LIVE_FAILURES` live messages in a row
 * that couldn't be decrypted, or `STORED_TRIES` failed attempts at one message in the journal.
 */
const LIVE_FAILURES = 2;
const STORED_TRIES = 3;

export interface InboundRecoveryPorts extends SessionResetPorts, MergePorts {
  account: Pick<RunningAccount, 'session' | 'sameAccount' | 'deps'>;
  devices: Pick<typeof Devices, 'replenishOpks'>;
  owed: OwedMessages;
  /**
   * The signed-in identity's journal. Null while messaging is stopped or the database is closed.
   */
  open(): Pick<Journal, 'listByPeer' | 'read'> | null;
  fireDelivered: RealtimeIngress['fireDelivered'];
  pullPeer: OfflinePulls['pullPeer'];
}

export type InboundRecovery = ReturnType<typeof createInboundRecovery>;

/**
 * Whether a message that can't be decrypted is newer than all decrypted ones from the same device.
 * If so, the session with that device may be broken.
 */
export const isFrontierDesync = (seq: number, highestOpened: number): boolean =>
  seq > highestOpened;

/** Detects a broken session with a device, and makes both sides begin a new one. */
export function createInboundRecovery(ports: InboundRecoveryPorts) {
  const { account, devices, owed } = ports;
  const reset = createSessionReset(ports);
  /**
   * For each sending device, the ids of its live messages that couldn't be decrypted. A message
   * that arrives several times counts only once.
   */
  const rtFrontierFails = new Map<PeerDeviceAddress, Set<string>>();

  const catchUp = createCatchUp({
    async isWaiting(peer) {
      if (!account.session()) return false;
      if (heldMessages(didHex(peer)).length > 0) return true;
      const rows = await ports
        .open()
        ?.listByPeer(peer)
        .catch(() => []);
      return (rows ?? []).some((row) => isUntried(row) || lacksKeys(row));
    },
    async pull(peer) {
      const session = account.session();
      return session !== null && ports.pullPeer(peer, did16(session.did), 'high');
    },
  });

  /**
   * Counts the live messages from a device which this one couldn't decrypt. After several in a row,
   * both sides begin a new session. Call this after the message was handled.
   */
  async function noteRealtimeUndecryptable(
    message: RelayEnvelope,
    ownDid: Uint8Array,
  ): Promise<void> {
    const session = account.session();
    const { sender, deviceId, seq, messageType, plaintext, failReason = null } = message;
    const [peer, deviceHex] = [bytesToHex(sender), bytesToHex(deviceId)];
    if (!session || plaintext || messageKind(messageType).isFailureIgnored) return;
    if (!hasWrapForDevice(message.bundle, session.deviceId)) return;
    if (waitsForKeys(failReason)) {
      return catchUp(counterpartOf(message, bytesToHex(ownDid)));
    }
    if (!isCountable(failReason)) return;

    const address = senderAddress(message);
    const highest = (await loadPeerSeq(peer, deviceHex)) ?? -1;
    if (!isFrontierDesync(seq, highest)) {
      rtFrontierFails.delete(address);
      return;
    }
    const failed = (rtFrontierFails.get(address) ?? new Set()).add(journalIdOf(message));
    rtFrontierFails.set(address, failed);
    const failures = failed.size;
    if (failures < LIVE_FAILURES) {
      console.log(
        ...['[relay-service] 实时:与', peer.slice(0, 8), '/', deviceHex.slice(0, 8)],
        ...['的按序队头解不开(seq', seq, '> 高水位', highest, ',第', failures, '/', LIVE_FAILURES],
        '条)→ 先观察,不重置',
      );
      return;
    }
    rtFrontierFails.delete(address);
    await reset.condemn(peer, deviceHex, `realtime: 连续 ${LIVE_FAILURES} 条前沿内容解不开`);
  }

  /** Tries again to decrypt the peer's messages that are in the journal. */
  async function retryPending(peer: Did, ownDid: Uint8Array): Promise<void> {
    const [session, deps] = [account.session(), account.deps()];
    if (!session || !deps) return;
    const journal = ports.open();
    const listed = (await journal?.listByPeer(peer).catch(() => [])) ?? [];
    // Some messages only wait for keys. They are tried again soon, because the next sync may be
    // hours away.
    if (listed.some(lacksKeys)) catchUp(peer);
    for (const rows of bySender(listed)) {
      const due = await duePending(rows);
      const read = (await journal?.read(due).catch(() => [])) ?? [];
      if (read.length === 0) continue;
      // The store may have named a wrong account key for the sender, and these messages may have
      // failed only because of it.
      if (due.some(({ reason }) => reason === 'unproven')) deps.doubtAccountIk(rows[0].senderHex);
      await warmPeerAccountIks(
        deps,
        read.flatMap(decodeRow).map(({ envelope }) => envelope),
      );
      if (!account.sameAccount(session)) return;
      if (!(await retryDevice(peer, rows, { session, deps, ownDid }))) return;
    }
  }

  /**
   * Tries again to decrypt the messages of one device. Returns false if another identity has signed
   * in meanwhile.
   */
  async function retryDevice(
    peer: Did,
    [{ senderHex, deviceHex }]: readonly [PendingHead, ...PendingHead[]],
    { session, deps, ownDid }: { session: DeviceSession; deps: DecryptorDeps; ownDid: Uint8Array },
  ): Promise<boolean> {
    const outcome = await retryPendingFor(deps, senderHex, deviceHex);
    const { recovered, stillPending, maxTries, hopeless } = outcome;
    if (!account.sameAccount(session)) return false;
    if (hopeless.length > 0) {
      const text = '收件箱:确认解不开的已停放,不再重解(仍在账上,14 天终局照旧)';
      const ctx = { peer: peer.slice(-8), dev: deviceHex.slice(0, 8), n: `${hopeless.length}` };
      chatDiag('receive', 'warn', text, { ctx: { ...ctx, seqs: seqsOf(hopeless) } });
      // The sender may think that these messages have arrived, so the user must learn that they
      // can't be read.
      for (const row of hopeless) owed.placeOwed(row);
    }
    if (recovered.length === 0) {
      if (stillPending > 0 && maxTries >= STORED_TRIES) {
        await reset.condemn(
          senderHex,
          deviceHex,
          `pull: 欠 ${stillPending} 条,已试 ${maxTries} 次`,
        );
      }
      return true;
    }

    const owing = ['条 (仍欠', stillPending, ') peer=', peer.slice(8, 16)];
    console.log('[pending] 本地重解成功', recovered.length, ...owing);
    if ((await mergeMessages(ports, recovered, ownDid, session)) === 'over') return false;
    ports.fireDelivered(recovered);
    reset.escapeRounds.delete(peerDeviceAddress(senderHex, deviceHex));
    return true;
  }

  return {
    /**
     * `message-lifecycle` clears this map, and those that come from `createSessionReset`, when
     * messaging starts.
     */
    rtFrontierFails,
    ...reset,
    catchUp,
    noteRealtimeUndecryptable,
    retryPending,

    /**
     * Notes that a live message was decrypted, which proves that the session with its device works.
     */
    recovered(device: PeerDeviceAddress): void {
      reset.escapeRounds.delete(device);
      rtFrontierFails.delete(device);
    },

    /**
     * Tries again to decrypt the peer's messages, because the user has tapped on one that can't be
     * read.
     */
    async retryDecrypt(peer: Did): Promise<void> {
      const session = account.session();
      if (!session) return;
      await devices
        .replenishOpks(session)
        .then((left) => console.log('[relay-service] 补 OPK 完成,剩余', left))
        .catch(logFailure('[relay-service] 补 OPK 失败(忽略):'));
      await ports.pullPeer(peer, did16(session.did)).catch(logFailure('[relay-service] 重拉失败:'));
    },
  };
}

const lacksKeys = ({ isOpened, reason }: PendingHead) => !isOpened && waitsForKeys(reason);

/**
 * Whether the message was decrypted, but adding it to its conversation hasn't been tried yet or
 * only waits for a server.
 */
const isUntried = ({ isOpened, tries, blockedSince }: PendingHead) =>
  isOpened && tries === 0 && blockedSince === null;

/** Groups the still encrypted messages by device, in the order of their first messages. */
function bySender(rows: readonly PendingHead[]): Iterable<[PendingHead, ...PendingHead[]]> {
  const groups = new Map<PeerDeviceAddress, [PendingHead, ...PendingHead[]]>();
  for (const row of rows) {
    if (row.isOpened) continue;
    const address = peerDeviceAddress(row.senderHex, row.deviceHex);
    const group = groups.get(address);
    if (group) group.push(row);
    else groups.set(address, [row]);
  }
  return groups.values();
}
