import { bytesToHex } from '@noble/hashes/utils.js';
import { chatDiag } from '@/core/message-deps';
import { coreLog } from '@/core/runtime';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { messageRefHex } from '@/services/wire/message-ref';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { RelayEnvelope } from './inbound/relay-envelope';
import { receiptRef } from './receipt-trace';

const MAX_NOTES = 128;
const MAX_AGE_MS = 120_000;

type ReceivedMessage = Pick<
  RelayEnvelope,
  'sender' | 'receiver' | 'deviceId' | 'seq' | 'hlc' | 'timestamp' | 'messageType'
>;

interface ReceiptDiagnosticsPorts {
  /** Writes to the diagnostics log, which testers can send. */
  write(stage: string, fields: object): void;
  /** Writes to the app log. */
  trace(event: string, fields: object): void;
  /** A clock in milliseconds that is never set back. */
  now(): number;
}

/**
 * Logs receipts from their arrival until the ticks appear on the screen, to find out why some are
 * late.
 */
export function createReceiptDiagnostics({ write, trace, now }: ReceiptDiagnosticsPorts) {
  let numbered = 0;
  const nextNumber = () => {
    numbered += 1;
    return numbered;
  };
  const arrivals = createNotes(nextNumber, now);
  const changes = createNotes(nextNumber, now);
  const since = (at: number) => Math.round(now() - at);

  return {
    receiptDiagNow: now,

    noteReceiptArrival: quietly((message: ReceivedMessage, source: 'realtime' | 'store') => {
      const { sender, deviceId, seq, hlc, timestamp, messageType } = message;
      const device = bytesToHex(deviceId);
      trace('rx.arrive', {
        ...(device && { id: `${device}:${seq}` }),
        src: source,
        type: messageType,
        from: bytesToHex(sender).slice(0, 8),
        hl: hlc.l,
        hc: hlc.c,
        ts: timestamp,
      });
      if (messageType === MSG_TYPE.MESSAGE && device) {
        const ref = receiptRef(messageRefHex({ senderDeviceId: deviceId, senderSeq: seq }));
        write('content_arrived', { source, device: device.slice(0, 12), seq, ref });
      }

      const kind = receiptKind(messageType);
      if (!kind) return;
      const key = keyOf(message);
      if (!key) return write('receipt_untracked', { source, reason: 'incomplete_identity' });
      if (arrivals.has(key)) return;
      write('receipt_arrived', {
        trace: arrivals.note(key).trace,
        source,
        peer: bytesToHex(sender).slice(0, 12),
        receiptDevice: device.slice(0, 12),
        receiptSeq: seq,
        kind,
      });
    }),

    /**
     * Logs that a receipt was processed. `marks` holds, for each sending device, the newest message
     * that the receipt confirms. Without `marks`, the receipt was dropped.
     */
    noteReceiptApplied: quietly(
      (message: ReceivedMessage, marks?: readonly { deviceHex: string; seq: number }[]) => {
        const key = keyOf(message);
        const arrival = key ? arrivals.take(key) : undefined;
        write('receipt_processed', {
          trace: arrival?.trace ?? -1,
          peer: bytesToHex(message.sender).slice(0, 12),
          receiptDevice: bytesToHex(message.deviceId).slice(0, 12) || 'unknown',
          receiptSeq: message.seq,
          arrivalToApplyMs: arrival ? since(arrival.at) : -1,
          marks:
            marks?.map(({ deviceHex, seq }) => `${deviceHex.slice(0, 12)}:${seq}`).join(',') ??
            'missing',
        });
      },
    ),

    /** Logs that a sent message has changed its status. */
    noteReceiptState: quietly(
      (rowId: string, deviceHex: string | undefined, seq: number | undefined, status: string) =>
        write('state_updated', {
          trace: changes.note(rowId).trace,
          device: deviceHex?.slice(0, 12) ?? 'legacy',
          seq: seq ?? -1,
          status,
        }),
    ),

    /** Logs that the screen shows the message's new status. */
    noteReceiptCommit: quietly((rowId: string, status: string) => {
      if (status !== 'delivered' && status !== 'read') return;
      const change = changes.take(rowId);
      if (!change) return;
      write('react_committed', { trace: change.trace, status, stateToCommitMs: since(change.at) });
    }),

    resetReceiptDiagnostics(): void {
      arrivals.clear();
      changes.clear();
    },

    noteMessagePublish: quietly(
      (
        stage: 'publish_start' | 'publish_ok' | 'publish_failed',
        peer: Did,
        deviceHex: string,
        seq: number,
        messageType: number | undefined,
        startedAt: number,
      ) => {
        if (messageType !== undefined && !PUBLISHED_TYPES.includes(messageType)) return;
        write(stage, {
          peer: didHex(peer).slice(0, 12),
          device: deviceHex.slice(0, 12),
          seq,
          kind: messageType ?? 'content',
          publishMs: since(startedAt),
        });
      },
    ),
  };
}

const PUBLISHED_TYPES: readonly number[] = [
  MSG_TYPE.MESSAGE,
  MSG_TYPE.HELLO,
  MSG_TYPE.DELIVERED,
  MSG_TYPE.READ,
];

/**
 * Remembers when a delivery or read receipt arrived, or when a message's status changed. Keeps only
 * the newest entries.
 */
function createNotes(nextNumber: () => number, now: () => number) {
  const notes = new Map<string, { trace: number; at: number }>();

  function trim(): void {
    for (const [key, { at }] of notes) {
      if (now() - at > MAX_AGE_MS || notes.size > MAX_NOTES) notes.delete(key);
    }
  }

  return {
    has(key: string): boolean {
      trim();
      return notes.has(key);
    },
    note(key: string) {
      trim();
      const note = notes.get(key) ?? { trace: nextNumber(), at: now() };
      notes.set(key, note);
      trim();
      return note;
    },
    take(key: string) {
      trim();
      const note = notes.get(key);
      notes.delete(key);
      return note;
    },
    clear: () => notes.clear(),
  };
}

function receiptKind(messageType: number): 'delivered' | 'read' | undefined {
  if (messageType === MSG_TYPE.DELIVERED) return 'delivered';
  return messageType === MSG_TYPE.READ ? 'read' : undefined;
}

function keyOf({ sender, receiver, deviceId, seq, messageType }: ReceivedMessage) {
  const names = [sender, receiver, deviceId].map((bytes) => bytesToHex(bytes));
  return names.every(Boolean) ? [...names, seq, messageType].join('/') : undefined;
}

/**
 * Wraps a function so that its errors are only logged, because diagnostics must never disturb
 * messages.
 */
function quietly<Args extends unknown[]>(note: (...args: Args) => void) {
  return (...args: Args): void => {
    try {
      note(...args);
    } catch (error) {
      logFailure('[receipt] 诊断写入失败:')(error);
    }
  };
}

export const {
  receiptDiagNow,
  noteReceiptArrival,
  noteReceiptApplied,
  noteReceiptState,
  noteReceiptCommit,
  resetReceiptDiagnostics,
  noteMessagePublish,
} = createReceiptDiagnostics({
  write: (stage, fields) =>
    chatDiag('receive', 'info', `[receipt] ${stage}`, { ctx: { ...fields } }),
  trace: (event, fields) => coreLog().trace(event, fields),
  now: () => performance.now(),
});
