import { equals } from 'uint8arrays/equals';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type * as MeetingAnswers from '@/services/call/signals/meeting-answers';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import { decodeCallSignal, isAnyCallMessageType } from '@/services/relay/call-signal';
import type { ReceiveSource } from '@/services/relay/inbound/journal/inbound-journal';
import { messageKind } from '@/services/wire/message-kinds';
import type { MessageRef } from '@/services/wire/message-ref';
import { CALL_MSG_TYPE } from '@/services/wire/message-types';
import type { ReceivedMessage } from './received-message';

/** A call signal as it came, not decoded yet. */
export interface InboundCall {
  messageType: number;
  plaintext: Uint8Array | null;
  /** The other person in the call, even if the signal comes from one of the user's own devices. */
  peerDid: Did;
  fromSelf: boolean;
  /** The group to which the signal was sent. */
  groupId?: string;
  context: { accountDid: Did; ref: MessageRef; source: ReceiveSource; receivedAt: number };
}

export interface IncomingCallPorts {
  signaling: Pick<SignalingClient, 'handleInboundSettled'>;
  meetingAnswers: Pick<
    typeof MeetingAnswers,
    'rememberAuthenticatedMeetingAnswer' | 'flushMeetingAnswers'
  >;
  /**
   * Tells the code for calls what a received message contains. Null: it couldn't be decrypted.
   * "other": it's no call signal. If a push has announced such a message as a call, the push is
   * taken to mean the group meeting that is ringing.
   */
  notePushedRefDecoded(ref: MessageRef, kind: 'call' | 'other' | null): void;
}

/**
 * Reports what kind of message has arrived, because a push may have announced it as a call. Invites
 * needn't be reported, because they name their meeting themselves.
 */
export function noteCallRef(ports: IncomingCallPorts, { message, ref }: ReceivedMessage): void {
  const { messageType, plaintext } = message;
  if (plaintext && messageKind(messageType).invitesTo) return;
  try {
    const kind = isAnyCallMessageType(messageType) ? 'call' : 'other';
    ports.notePushedRefDecoded(ref, plaintext ? kind : null);
  } catch (error) {
    logFailure('[relay-service] call ref link failed (ignored):')(error);
  }
}

export async function mergeCall(
  ports: IncomingCallPorts,
  received: ReceivedMessage,
  source: ReceiveSource,
): Promise<void> {
  const { message, ownDid, senderDid, peer = senderDid, fromSelf, ref } = received;
  const { messageType, plaintext = null } = message;
  if (fromSelf && messageType === CALL_MSG_TYPE.ACCEPT && plaintext) {
    await rememberAnswer(ports, received, plaintext);
  }
  await ports.signaling.handleInboundSettled({
    ...{ messageType, plaintext, peerDid: peer, fromSelf },
    context: { accountDid: ownDid, ref, source, receivedAt: serverTimeNow() },
  });
}

/**
 * Remembers that another device of this user has taken the call or joined the meeting, so that this
 * one doesn't ring.
 */
async function rememberAnswer(
  ports: IncomingCallPorts,
  { message, senderDid, deviceHex }: ReceivedMessage,
  plaintext: Uint8Array,
): Promise<void> {
  const signal = decodeCallSignal(message.messageType, plaintext)?.signal;
  if (!signal?.deviceId || !equals(signal.deviceId, message.deviceId)) return;
  const { meetingId, ts, sfuApiUrl: apiUrl } = signal;
  const answer = { meetingId, ts, deviceId: deviceHex, ...(apiUrl && { apiUrl }) };
  ports.meetingAnswers.rememberAuthenticatedMeetingAnswer(answer, senderDid, deviceHex);
  await ports.meetingAnswers.flushMeetingAnswers();
}
