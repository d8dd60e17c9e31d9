import { hexToBytes } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { wait } from '@/lib/wait';
import type { MessageRowId } from '@/services/chat/chat-records';
import {
  encodeReceipt,
  type ReceiptExclusions,
  type ReceiptMark,
} from '@/services/chat/codecs/payloads';
import { highestByDevice } from '@/services/chat/messages/receipt-exclusions';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { SendPlaintext } from '@/services/relay/plaintext-sender';
import { receiptFailure, receiptTrace } from '@/services/relay/receipt-trace';
import { MSG_TYPE } from '@/services/wire/message-types';
import { createOwedReceipts, type ReceiptOutcome, receiptKey } from './owed-receipts';
import type { ReceiptKind } from './receipt-exclusion-dao';
import type { ReceiptLedger } from './receipt-ledger';

interface ReceiptDispatcherPorts {
  account: Pick<RunningAccount, 'session' | 'sameAccount' | 'isConnected'>;
  chats: Pick<MessageApi, 'snapshot' | 'allowsReceipt'>;
  receipts: Pick<ReceiptLedger, 'exclusionsFor'>;
  sendPlaintext: SendPlaintext;
}

export type ReceiptDispatcher = ReturnType<typeof createReceiptDispatcher>;

/**
 * Tells peers which messages this device has received or read. A receipt names the last one from
 * each of their devices.
 */
export function createReceiptDispatcher(ports: ReceiptDispatcherPorts) {
  const inFlight = new Set<Promise<void>>();
  const inTurn = createKeyedQueue();
  /**
   * The next receipt of each kind to each peer, separately for each identity on this phone. It
   * acknowledges all messages that arrive while the previous receipt is being sent.
   */
  const waiting = new Map<string, { marks: ReceiptMark[]; run: Promise<void> }>();
  const owed = createOwedReceipts({ account: ports.account, chats: ports.chats, attempt });

  const isShown = (peer: Did, id: MessageRowId): boolean =>
    ports.chats
      .snapshot()
      .some(
        ({ did, messages }) =>
          bodyOf(did) === bodyOf(peer) && messages.some((message) => message.id === id),
      );

  async function attempt(
    session: DeviceSession,
    peer: Did,
    marks: readonly ReceiptMark[],
    kind: ReceiptKind,
    reuseSeq?: number,
  ): Promise<ReceiptOutcome> {
    const mark = receiptTrace('receipt_send', {
      kind,
      peer: didHex(peer).slice(0, 12),
      marks: marks.map(({ deviceHex, seq }) => `${deviceHex.slice(0, 12)}:${seq}`).join(','),
    });

    let exclusions: ReceiptExclusions;
    try {
      exclusions = await ports.receipts.exclusionsFor(peer, (id) => isShown(peer, id));
    } catch (error) {
      mark('failed', receiptFailure(error));
      logFailure(`[relay-service] ${kind} 回执暂不发送(排除区间不可用):`)(error);
      return { ok: false, skip: true };
    }

    const wire = marks.map(({ deviceHex, seq }) => ({ deviceId: hexToBytes(deviceHex), seq }));
    const ackMarks = wire.map(({ deviceId, seq }) => ({
      senderDeviceId: deviceId,
      watermarkSeq: seq,
    }));
    try {
      // Stops if another identity has signed in, because the receipt must not be sent in its name.
      if (!ports.account.sameAccount(session)) throw new Error('receipt account changed');
      const sent = await ports.sendPlaintext(peer, encodeReceipt(wire, exclusions), {
        messageType: kind === 'read' ? MSG_TYPE.READ : MSG_TYPE.DELIVERED,
        ack: { marks: ackMarks, device: hexToBytes(session.deviceId) },
        reuseSeq,
      });
      mark(sent ? 'done' : 'skipped', { seq: sent?.seq ?? -1 });
      return { ok: true };
    } catch (error) {
      mark('failed', receiptFailure(error));
      const { sentSeq } = Object(error) as { sentSeq?: unknown };
      return { ok: false, ...(typeof sentSeq === 'number' && { sentSeq }), error };
    }
  }

  async function sendNow(
    session: DeviceSession,
    peer: Did,
    marks: readonly ReceiptMark[],
    kind: ReceiptKind,
  ): Promise<void> {
    if (marks.length === 0) return;
    const outcome = await attempt(session, peer, marks, kind);
    if (outcome.ok) return owed.settle(session, peer, marks, kind);
    if ('skip' in outcome) return;
    logFailure(`[relay-service] ${kind} 回执发送失败(稍后补发):`)(outcome.error);
    owed.record(session, peer, marks, kind, outcome.sentSeq);
  }

  return {
    /**
     * Sends a receipt, and tries again later if that fails. Rejects if messaging doesn't run.
     * Receipts that have to wait for an earlier one are combined.
     */
    async sendReceipt(peer: Did, marks: readonly ReceiptMark[], kind: ReceiptKind): Promise<void> {
      const session = ports.account.session();
      if (!session) throw new Error('relay-service 未启动');
      const key = receiptKey(session.deviceId, peer, kind);
      const next = waiting.get(key);
      next?.marks.push(...marks);
      if (next) return next.run;

      const all = [...marks];
      const run = inTurn(key, () => {
        waiting.delete(key);
        const highest = Array.from(highestByDevice(all), ([deviceHex, seq]) => ({
          deviceHex,
          seq,
        }));
        return sendNow(session, peer, highest, kind);
      });
      waiting.set(key, { marks: all, run });
      inFlight.add(run);
      const end = () => void inFlight.delete(run);
      run.then(end, end);
      return run;
    },

    /**
     * Waits until running receipts are sent, but no longer than `timeoutMs`. Used after a push,
     * when the system may soon suspend the app.
     */
    async settleReceipts(timeoutMs: number): Promise<void> {
      const pending = [...inFlight];
      const mark = receiptTrace('receipt_settle', { pending: pending.length, timeoutMs });
      if (pending.length === 0) return mark('empty');

      const startedAt = performance.now();
      const over = new AbortController();
      const settled = Promise.allSettled(pending).then(() => true);
      const isSettled = await Promise.race([settled, wait(timeoutMs, over.signal)]);
      over.abort();
      const remaining = pending.filter((run) => inFlight.has(run)).length;
      mark(isSettled ? 'settled' : 'timeout', { remaining });
      const count = pending.length;
      if (isSettled) {
        const ms = Math.round(performance.now() - startedAt);
        console.log(`[relay-service] 在途回执已发完:${count} 条,耗时 ${ms}ms`);
      } else {
        const late = `${count} 条,${timeoutMs}ms 内未发完(对端稍后才见双勾)`;
        console.warn(`[relay-service] 等在途回执超时:${late}`);
      }
    },

    retryOwedReceipts: owed.retry,
  };
}
