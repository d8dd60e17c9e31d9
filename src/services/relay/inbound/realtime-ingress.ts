import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { chatDiag } from '@/core/message-deps';
import { bodyOf, canonicalDid, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type * as CallRefs from '@/services/call/signals/call-ref-links';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { isAnyCallMessageType } from '@/services/relay/call-signal';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { ReceiptDispatcher } from '@/services/relay/receipts/receipt-dispatcher';
import type { OfflinePulls } from '@/services/relay/sync/offline-pulls';
import { onWakuPayloadAsync } from '@/services/relay/waku-payload';
import { messageKind } from '@/services/wire/message-kinds';
import type { InboundRecovery } from './inbound-recovery';
import type { InboundJournal, ReceiveSource } from './journal/inbound-journal';
import { type MergePorts, mergeMessages } from './merge-messages';
import { afterOpenPages } from './open-pages';
import {
  counterpartOf,
  type PeerDeviceAddress,
  type RelayEnvelope,
  senderAddress,
} from './relay-envelope';

export interface RealtimeIngressPorts extends MergePorts {
  account: Pick<RunningAccount, 'session' | 'deps' | 'sameAccount' | 'waitForBlockList'>;
  chats: Pick<MessageApi, 'allowsIncomingMsg' | 'beginMergeBatch' | 'endMergeBatch'>;
  callRefs: Pick<typeof CallRefs, 'callRefLink'>;
  journal: Pick<InboundJournal, 'journalFor' | 'openSettlement' | 'mergeGuarded'>;
  recovery: Pick<InboundRecovery, 'noteRealtimeUndecryptable' | 'recovered' | 'catchUp'>;
  sendReceipt: ReceiptDispatcher['sendReceipt'];
  pullSelfSyncGap: OfflinePulls['pullSelfSyncGap'];
  traceReceive(stage: string, payload?: Uint8Array): void;
}

export type RealtimeIngress = ReturnType<typeof createRealtimeIngress>;

/** Takes in messages from the relay and from pushes while messaging runs. */
export function createRealtimeIngress(ports: RealtimeIngressPorts) {
  const { account, chats, callRefs, journal, recovery } = ports;
  const pushedCallInFlight = new Map<string, Promise<boolean>>();
  /**
   * The number of each device's newest message for which a receipt was sent. The key is peer and
   * device.
   */
  const deliveredWm = new Map<string, number>();
  const diag = (message: string, counts: Record<string, number>) =>
    chatDiag('receive', 'info', message, {
      ctx: Object.fromEntries(Object.entries(counts).map(([name, n]) => [name, `${n}`])),
    });

  async function receive(
    payload: Uint8Array,
    ownDid: Uint8Array,
    priority: 'high' | undefined,
    source: ReceiveSource,
  ): Promise<void> {
    const [session, deps] = [account.session(), account.deps()];
    ports.traceReceive('incoming', payload);
    if (!session || !(await account.waitForBlockList(session))) {
      // Drops the message if messaging no longer runs for the identity that it was sent to. The
      // store keeps it for the next pull.
      return ports.traceReceive(refusal(session), payload);
    }
    ports.traceReceive('gate_passed', payload);

    let lacksOwnCopies = false;
    const messages = await onWakuPayloadAsync(payload, ownDid, deps, journal.journalFor(session), {
      priority,
      mayJoin: true,
      onSelfSyncGap() {
        lacksOwnCopies = true;
      },
      onGap: (waiting) => recovery.catchUp(counterpartOf(waiting, bytesToHex(ownDid))),
    });
    // There is nothing to add if the message waits for an earlier one, or if another call of
    // `receive` has decrypted it and adds it to the chats. But if a message from the user's other
    // devices is missing, it is fetched below.
    if (messages.length === 0 && !lacksOwnCopies) return;
    const decrypted = messages.filter(({ plaintext }) => plaintext).length;
    if (!account.sameAccount(session)) {
      const counts = { msgs: messages.length, decrypted };
      return diag('实时:账号上下文已变,本批留在原账号收件箱待重放', counts);
    }
    diag('waku 到达', { parsed: messages.length, decrypted });

    // The people whose earlier messages must be in their chats before the new ones are added. Call
    // signals don't wait for that.
    const peers = messages
      .filter(({ messageType }) => !isAnyCallMessageType(messageType))
      .map((message) => counterpartOf(message, bytesToHex(ownDid)));
    const isMerged = await afterOpenPages(peers, () => merge(messages, ownDid, session, source), {
      areMany: messages.length > 1,
    });
    if (!isMerged) return;
    fireDelivered(messages);
    if (lacksOwnCopies) await ports.pullSelfSyncGap(session, ownDid, deps);
  }

  const refusal = (session: DeviceSession | null): string => {
    if (!session) return 'no_account';
    return account.sameAccount(session) ? 'blocklist_unavailable' : 'account_changed';
  };

  /**
   * Adds decrypted messages to their conversations. Returns false if messaging was stopped or
   * another identity has signed in meanwhile.
   */
  async function merge(
    messages: readonly RelayEnvelope[],
    ownDid: Uint8Array,
    session: DeviceSession,
    source: ReceiveSource,
  ): Promise<boolean> {
    const merged = await mergeMessages(ports, messages, ownDid, session, source);
    if (merged === 'over') {
      const seq = messages.at(-1)?.seq ?? 0;
      diag('实时:合入中途账号上下文已变,剩余消息留在原账号收件箱待重放', { seq });
      return false;
    }
    if (merged === 'some') {
      const peers = messages.map((message) => counterpartOf(message, bytesToHex(ownDid)));
      for (const peer of new Set(peers)) recovery.catchUp(peer);
    }
    const opened = messages.filter(({ plaintext }) => plaintext);
    for (const message of opened) recovery.recovered(senderAddress(message));
    for (const message of messages) await recovery.noteRealtimeUndecryptable(message, ownDid);
    return true;
  }

  /**
   * Takes in a payload from the relay or a push. Never fails: messages that can't be taken in now
   * come again with the next pull.
   */
  const onIncoming = (
    payload: Uint8Array,
    ownDid: Uint8Array,
    priority?: 'high',
    source: ReceiveSource = 'waku',
  ): Promise<void> =>
    receive(payload, ownDid, priority, source).catch(
      logFailure('[relay-service] onIncoming 失败:'),
    );

  /**
   * Sends a delivery receipt for each device's newest message, unless that one or a newer one was
   * confirmed before. A message that was sent again gets its own receipt, because its sender takes
   * earlier receipts for proof that it was lost.
   */
  function fireDelivered(messages: readonly RelayEnvelope[]): void {
    const session = account.session();
    const ownHex = session ? bodyOf(session.did) : '';
    const targets = selectDeliveredReceiptTargets(messages, ownHex, chats.allowsIncomingMsg);
    for (const { peerDid, deviceHex, seq, isSentAgain } of targets) {
      const sender = `${peerDid}|${deviceHex}`;
      const confirmed = deliveredWm.get(sender) ?? 0;
      if (seq <= confirmed && !isSentAgain) continue;
      deliveredWm.set(sender, Math.max(seq, confirmed));
      ports
        .sendReceipt(peerDid, [{ deviceHex, seq }], 'delivered')
        .catch(logFailure('[relay-service] 送达回执发送失败:'));
    }
  }

  async function receivePushedCall(
    payload: Uint8Array,
    ref: string,
    session: DeviceSession,
  ): Promise<boolean> {
    await onIncoming(payload, did16(session.did), 'high', 'push');
    return account.sameAccount(session) && callRefs.callRefLink(ref) !== null;
  }

  return {
    // `message-lifecycle` clears these two maps when messaging stops.
    pushedCallInFlight,
    deliveredWm,
    onIncoming,
    fireDelivered,

    /**
     * Takes in a call that a push brought. Returns whether it is known now to which meeting it
     * belongs.
     */
    async ingestPushedCall(payload: Uint8Array, ref: string): Promise<boolean> {
      const session = account.session();
      const canReceive = session && account.deps() && account.sameAccount(session);
      if (!canReceive || payload.length === 0 || !ref) return false;
      const running = pushedCallInFlight.get(ref);
      if (running) return running;

      const intake = receivePushedCall(payload, ref, session);
      pushedCallInFlight.set(ref, intake);
      try {
        return await intake;
      } finally {
        if (pushedCallInFlight.get(ref) === intake) pushedCallInFlight.delete(ref);
      }
    },
  };
}

interface DeliveredTarget {
  peerDid: Did;
  deviceHex: string;
  seq: number;
  isSentAgain: boolean;
}

/**
 * Chooses the messages to confirm with a delivery receipt: the newest from each device. Messages
 * that couldn't be decrypted don't count, because their number may be made up.
 */
export function selectDeliveredReceiptTargets(
  messages: readonly RelayEnvelope[],
  ownHex: DidHex,
  allows: (sender: Did) => boolean,
): DeliveredTarget[] {
  const newest = new Map<PeerDeviceAddress, DeliveredTarget>();
  for (const message of messages) {
    const { sender, deviceId, seq, messageType, plaintext, hlc, timestamp } = message;
    const peer = bytesToHex(sender);
    const peerDid = canonicalDid(peer);
    const { isAcknowledged } = messageKind(messageType);
    if (!plaintext || !isAcknowledged || peer === ownHex || !allows(peerDid)) continue;
    const address = senderAddress(message);
    if (seq > (newest.get(address)?.seq ?? -1)) {
      // Another attempt keeps the clock of the first one, but not its time.
      const isSentAgain = timestamp > hlc.l;
      newest.set(address, { peerDid, deviceHex: bytesToHex(deviceId), seq, isSentAgain });
    }
  }
  return Array.from(newest.values());
}
