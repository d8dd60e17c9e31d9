import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { canonicalDid, type Did } from '@/lib/did';
import type { InboundCallSignal } from '@/services/call/signals/signaling-client';
import { isTerminalSnapshot } from '@/services/meeting/meeting-frames';
import { EndReason, type Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import { createBoundedSet } from './bounded-set';
import { logConnectStage } from './call-log';
import { SFU_UNREACHABLE_REASON } from './call-manager-limits';
import type { CallMedia } from './call-media';
import type { CallQueue } from './call-queue';
import { type CallRecords, talkedMs } from './call-records';
import type { CallTimers } from './call-timers';
import type { CurrentCall } from './current-call';
import type { CallEnd, FinishCall } from './finish-call';
import { endOfMeeting, resultOf } from './meeting-end';

/** A call signal, as it arrives from the relay, a push or storage. */
export type CallManagerEvent = InboundCallSignal & { notificationRef?: string };

interface CallEventsPorts {
  deviceId: Uint8Array;
  call: CurrentCall;
  queue: CallQueue;
  timers: CallTimers;
  callMedia: CallMedia;
  records: CallRecords;
  finish: FinishCall;
  admit(invite: InboundCallSignal): Promise<void>;
  shouldRing(peer: Did): boolean;
  notify(text: string): void;
}

/**
 * Reacts when another device starts, answers or ends a call. Usually the call's meeting on the
 * media server tells who answered and when the call is over. A message from the peer can also end
 * the call, or report a missed one.
 */
export function createCallEvents(ports: CallEventsPorts) {
  const { deviceId, call, queue, timers, callMedia, records, finish } = ports;
  const { admit, shouldRing, notify } = ports;
  const seen = createBoundedSet();
  /** Meetings to which another device of this account has invited somebody. */
  const ownInvites = createBoundedSet();

  function isRepeated({ type, signal, fromSelf }: CallManagerEvent): boolean {
    const { meetingId } = signal;
    const device = signal.deviceId ? bytesToHex(signal.deviceId) : '';
    const key = `${meetingId}|${type}|${device}`;
    const mid = callTag(meetingId);
    if (seen.has(key)) {
      console.log(`[call] 重复信令 ${type} meeting=${meetingId.slice(0, 8)}…,已忽略`);
      pushLog('call', 'info', 'signal duplicate', { ctx: { type, mid } });
      return true;
    }
    const ctx = { type, mid, phase: call.get().phase, self: fromSelf };
    pushLog('call', 'info', 'signal dispatch', { ctx });
    seen.add(key);
    return false;
  }

  async function takeInvite(invite: CallManagerEvent): Promise<void> {
    const { peerDid, fromSelf, signal } = invite;
    if (fromSelf) {
      ownInvites.add(signal.meetingId);
    } else if (shouldRing(peerDid)) {
      await admit(invite);
    } else {
      const peer = peerDid.slice(0, 20);
      console.log(`[call] 来电被本端门控拒绝,不振铃、不回信令 peer=${peer}…`);
      const ctx = { mid: callTag(signal.meetingId), peer: callTag(peerDid, 12) };
      pushLog('call', 'info', 'invite gated', { ctx });
    }
  }

  async function takeEnd(event: CallManagerEvent): Promise<void> {
    const { type, signal, notificationRef, fromSelf } = event;
    const { meetingId, terminal } = signal;
    if (terminal) {
      if (!call.isCurrent(meetingId)) return;
      const { result, durationMs } = terminal;
      const end = { result: resultOf(result), durationMs: Number(durationMs) };
      return finish({ ...end, notificationRef });
    }
    const { phase, peerDid } = call.get();
    const isCurrent = call.isCurrent(meetingId);
    if (isCurrent && canonicalDid(event.peerDid) !== peerDid) {
      console.warn('[call] somebody else wants to end the call, ignored', meetingId.slice(0, 8));
      return;
    }
    if (isRepeated(event)) return;

    if (!isCurrent) {
      if (!fromSelf) noteMissed(event);
    } else if (type === 'call.missed') {
      await finish({ result: 'missed', notificationRef });
    } else if (phase === 'connected' || phase === 'rekeying') {
      const durationMs = signal.durationMs ?? talkedMs(call.get());
      await finish({ result: 'answered', durationMs });
    } else {
      await finish({ result: 'canceled' });
    }
  }

  /** Writes into the chat history a call in which this device didn't take part. */
  function noteMissed({ type, signal, peerDid, mediaType, notificationRef }: CallManagerEvent) {
    const { meetingId, durationMs = 0 } = signal;
    const wasAnswered = type === 'call.hangup' && durationMs > 0;
    records.write({
      meetingId,
      peerDid: canonicalDid(peerDid),
      mediaType: mediaType ?? 'audio',
      direction: ownInvites.has(meetingId) ? 'outgoing' : 'incoming',
      // The time that the signal gives, because it may have arrived hours later. A missing or
      // future time is replaced by the present.
      ts: Math.min(signal.ts || Number.POSITIVE_INFINITY, serverTimeNow()),
      ...(wasAnswered ? { result: 'answered', durationMs } : { result: 'missed' }),
      ...(type === 'call.missed' && notificationRef && { notificationRef }),
    });
  }

  async function followMeeting(snapshot: Snapshot): Promise<void> {
    const { phase, meetingId, isCaller } = call.get();
    const { answeredBy, connectedAtMs } = snapshot;
    if (answeredBy && !isCaller && !equals(answeredBy.deviceId, deviceId)) {
      return finish({ result: 'answered_elsewhere' });
    }
    if (answeredBy && (phase === 'calling' || phase === 'connecting')) {
      if (phase === 'calling') logConnectStage(meetingId, 'accept_received');
      timers.stopRinging();
      callMedia.startConnecting();
    }
    if (connectedAtMs > 0n && phase === 'connected') {
      call.patch({ connectedAt: Number(connectedAtMs) });
    }
  }

  /**
   * Ends the call because its meeting is over, or because the connection to the meeting is lost for
   * good. In the second case, `snapshot` is missing.
   */
  async function endWithMeeting(snapshot: Snapshot | undefined): Promise<void> {
    const state = call.get();
    const isTalked = state.connectedAt !== undefined;
    const isCut =
      !snapshot ||
      snapshot.endReason === EndReason.END_REASON_DISCONNECTED ||
      snapshot.endReason === EndReason.END_REASON_FAILED;
    const lost: CallEnd = isTalked
      ? { result: 'answered' }
      : { result: 'failed', lastError: SFU_UNREACHABLE_REASON };
    const end = snapshot ? endOfMeeting(snapshot) : lost;
    // For the server, a call is answered as soon as both people are in the room. If they never
    // heard each other, for example because a microphone didn't start, it has failed.
    const wasSilent = state.phase === 'calling' || state.phase === 'connecting';
    if (wasSilent && end.result === 'answered') return finish({ result: 'failed' });
    await finish({ durationMs: talkedMs(state), ...end });
    if (isTalked && isCut) notify('通话已中断');
  }

  return {
    async onSignal(event: CallManagerEvent): Promise<void> {
      const { type, signal } = event;
      if (!signal.meetingId) return;
      if (type === 'call.invite') {
        if (!isRepeated(event)) await takeInvite(event);
      } else if (type === 'call.hangup' || type === 'call.missed') {
        await queue(`signal:${type}`, () => takeEnd(event));
      }
    },

    onMeeting(meetingId: string, snapshot: Snapshot | undefined): void {
      void queue('meeting', async () => {
        if (!call.isWanted(meetingId)) return;
        if (snapshot && !isTerminalSnapshot(snapshot)) await followMeeting(snapshot);
        else await endWithMeeting(snapshot);
      });
    },

    forget(): void {
      seen.clear();
      ownInvites.clear();
    },
  };
}
