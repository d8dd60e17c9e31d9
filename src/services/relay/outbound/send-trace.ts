import { bytesToHex } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { decodeCallSignal } from '@/services/relay/call-signal';
import type { MessageRemarks } from '@/services/relay/outbound-message';
import { receiptTrace } from '@/services/relay/receipt-trace';
import { isReceiptType } from '@/services/wire/message-kinds';
import { CALL_MSG_TYPE } from '@/services/wire/message-types';

/** Logs a stage of a message that is being sent. */
export type MarkStage = (stage: string, fields?: Record<string, unknown>) => void;

export interface CallTraces {
  hangupTrace(meetingId: string, scope: string): MarkStage;
  inviteTrace(meetingId: string, scope: string): MarkStage;
}

const { HANGUP, CANCEL, INVITE_AUDIO, INVITE_VIDEO } = CALL_MSG_TYPE;

/**
 * Starts to log how a receipt, an invite to a call or a hang-up is sent, because people notice when
 * these are late.
 */
export function startSendTrace(
  { hangupTrace, inviteTrace }: CallTraces,
  peer: Did,
  plaintext: Uint8Array,
  { messageType, ack }: MessageRemarks,
): MarkStage {
  if (isReceiptType(messageType)) {
    const marks = ack?.marks.map(
      ({ senderDeviceId, watermarkSeq }) =>
        `${bytesToHex(senderDeviceId).slice(0, 12)}:${watermarkSeq}`,
    );
    return receiptTrace('receipt_prepare', {
      peer: didHex(peer).slice(0, 12),
      kind: messageType,
      marks: marks?.join(',') ?? '',
    });
  }

  const isEnd = messageType === HANGUP || messageType === CANCEL;
  const isInvite = messageType === INVITE_AUDIO || messageType === INVITE_VIDEO;
  const call = isEnd || isInvite ? decodeCallSignal(messageType, plaintext) : undefined;
  if (!call) return () => {};
  const mark = (isEnd ? hangupTrace : inviteTrace)(call.signal.meetingId, 'relay');
  mark('start');
  return mark;
}
