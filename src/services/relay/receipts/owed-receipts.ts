import type { MessageApi } from '@/core/message-api';
import { bodyOf, type Did } from '@/lib/did';
import type { ReceiptMark } from '@/services/chat/codecs/payloads';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { ReceiptKind } from './receipt-exclusion-dao';

export const RECEIPT_RESEND_ATTEMPTS = 3;
/** How long a failed receipt waits before each further attempt. */
export const RECEIPT_RESEND_DELAYS_MS = [2000, 8000, 30_000] as const;

export type ReceiptOutcome =
  | { ok: true }
  /**
   * The receipt wasn't sent, because the database couldn't tell which messages it must leave out.
   * If this was its first attempt, it isn't repeated: the next receipt to the peer covers it.
   */
  | { ok: false; skip: true }
  | { ok: false; sentSeq?: number; error: unknown };

interface OwedReceiptsPorts {
  account: Pick<RunningAccount, 'session' | 'isConnected'>;
  chats: Pick<MessageApi, 'allowsReceipt'>;
  attempt(
    session: DeviceSession,
    peer: Did,
    marks: readonly ReceiptMark[],
    kind: ReceiptKind,
    reuseSeq?: number,
  ): Promise<ReceiptOutcome>;
}

interface Entry {
  /**
   * This phone's device id when the receipt was due. Another identity that signs in has its own,
   * and must not send the receipt.
   */
  deviceId: string;
  peer: Did;
  kind: ReceiptKind;
  /** The number of the last message to acknowledge from each of the peer's devices. */
  marks: Map<string, number>;
  tries: number;
  isTrying: boolean;
  /** The sequence number of a failed attempt, which the next one uses again. */
  seq?: number;
  timer?: ReturnType<typeof setTimeout>;
}

/**
 * Sends failed receipts again. Each entry covers all failed receipts of one kind to one peer. If
 * its last attempt fails too, the entry is tried again at the next connection, because a later
 * message that would trigger another receipt may never come. Entries of another identity wait until
 * that identity signs in again. All entries are lost when the app ends.
 */
export function createOwedReceipts({ account, chats, attempt }: OwedReceiptsPorts) {
  const owed = new Map<string, Entry>();

  function schedule(key: string, entry: Entry): void {
    const delay = RECEIPT_RESEND_DELAYS_MS[Math.min(entry.tries, 2)];
    entry.timer = setTimeout(() => void tryAgain(key, entry), delay);
  }

  async function tryAgain(key: string, entry: Entry): Promise<void> {
    entry.timer = undefined;
    entry.tries += 1;
    const { deviceId, peer, kind } = entry;
    const session = account.session();
    // Whether the receipt may still be sent. The user may have blocked the peer since, or turned
    // off read receipts.
    const mayGo = account.isConnected() && chats.allowsReceipt(peer, kind);
    if (session?.deviceId === deviceId && mayGo) {
      entry.isTrying = true;
      const marks = Array.from(entry.marks, ([deviceHex, seq]) => ({ deviceHex, seq }));
      const outcome = await attempt(session, peer, marks, kind, entry.seq);
      entry.isTrying = false;
      if (outcome.ok) {
        if (covers(marks, entry)) return void owed.delete(key);
        // While this receipt was sent, a newer one to the same peer failed. The newer one now gets
        // the full number of attempts.
        entry.tries = 0;
        return schedule(key, entry);
      }
      if ('sentSeq' in outcome && outcome.sentSeq !== undefined) entry.seq = outcome.sentSeq;
    }
    if (entry.tries < RECEIPT_RESEND_ATTEMPTS) return schedule(key, entry);
    console.warn(`[relay-service] ${kind} 回执补发 ${entry.tries} 次未成,等重新连上`);
  }

  return {
    record(
      { deviceId }: DeviceSession,
      peer: Did,
      marks: readonly ReceiptMark[],
      kind: ReceiptKind,
      takenSeq?: number,
    ): void {
      const key = receiptKey(deviceId, peer, kind);
      const entry: Entry = owed.get(key) ?? {
        ...{ deviceId, peer, kind, marks: new Map() },
        ...{ tries: 0, isTrying: false },
      };
      for (const { deviceHex, seq } of marks) {
        entry.marks.set(deviceHex, Math.max(seq, entry.marks.get(deviceHex) ?? seq));
      }
      if (takenSeq !== undefined) entry.seq = takenSeq;
      if (entry.isTrying || entry.timer !== undefined) return;
      entry.tries = 0;
      owed.set(key, entry);
      schedule(key, entry);
    },

    /** Forgets failed receipts after another one that covers them was sent. */
    settle(
      { deviceId }: DeviceSession,
      peer: Did,
      marks: readonly ReceiptMark[],
      kind: ReceiptKind,
    ): void {
      const key = receiptKey(deviceId, peer, kind);
      const entry = owed.get(key);
      if (!entry || entry.isTrying || !covers(marks, entry)) return;
      clearTimeout(entry.timer);
      owed.delete(key);
    },

    /** Immediately sends the failed receipts again, because the connection is back. */
    retry(): void {
      for (const [key, entry] of owed) {
        if (entry.deviceId !== account.session()?.deviceId) continue;
        entry.tries = 0;
        clearTimeout(entry.timer);
        if (!entry.isTrying) void tryAgain(key, entry);
      }
    },
  };
}

function covers(sent: readonly ReceiptMark[], { marks }: Entry): boolean {
  const upTo = new Map(sent.map(({ deviceHex, seq }) => [deviceHex, seq]));
  return Array.from(marks).every(([deviceHex, seq]) => (upTo.get(deviceHex) ?? -1) >= seq);
}

export const receiptKey = (deviceId: string, peer: Did, kind: ReceiptKind): string =>
  [deviceId, bodyOf(peer), kind].join('|');
