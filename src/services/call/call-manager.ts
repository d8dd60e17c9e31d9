import { pushLog } from '@/diagnostics/push-diag-log';
import { canonicalDid, type Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { createMediaCrypto } from '@/services/call-media/media-crypto';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { createAdmission } from './manager/admission';
import { createAnswering } from './manager/answering';
import { createCallEvents } from './manager/call-events';
import type { CallEndRecord, CallMediaPort, CallState } from './manager/call-manager-types';
import { createCallMedia } from './manager/call-media';
import { createCallQueue } from './manager/call-queue';
import { createCallRecords } from './manager/call-records';
import { createCallTimers } from './manager/call-timers';
import { createCurrentCall, noCall } from './manager/current-call';
import { createDial } from './manager/dial';
import { createFinishCall, type FinishCall } from './manager/finish-call';
import { createLocalEnd } from './manager/local-end';
import type { CallTerminalRecovery } from './runtime/call-terminal-recovery';
import type { takeServerCheck } from './signals/server-checks';
import type { SignalingClient } from './signals/signaling-client';
import { createStallMonitor } from './stall-monitor';

/** What the call manager needs to run the signed-in user's calls. */
export interface CallManagerPorts {
  /** The signed-in user's DID in canonical form. */
  selfDid: Did;
  /** The id of this device, 16 bytes. */
  deviceId: Uint8Array;
  meetings: Pick<
    OneToOneMeetings,
    'subscribe' | 'open' | 'invite' | 'signal' | 'snapshot' | 'now' | 'close'
  >;
  signaling: Pick<SignalingClient, 'warmInvite' | 'invite'>;
  media: CallMediaPort;
  /** Stores each call until the chat history shows how it ended and the peer was told. */
  recovery: Pick<CallTerminalRecovery, 'track' | 'participate' | 'noteSound' | 'local'>;
  /** Turns on microphone and loudspeaker, but not the camera. */
  startDevices(state: CallState): Promise<void>;
  notify(text: string): void;
  onRecord(record: CallEndRecord): void;
  /** Whether this person may call the user. */
  shouldRing(peer: Did): boolean;
  /** Whether this device is in a group meeting. */
  isInMeeting(): boolean;
  /** Whether this device has joined the group meeting with this id, or was invited to it. */
  knowsMeeting(meetingId: string): boolean;
  /**
   * Whether the user has answered a push notification for a call from somebody other than `caller`,
   * and that call's invite hasn't arrived yet.
   */
  hasAcceptedAnother(caller: Did): boolean;
  takeServerCheck: typeof takeServerCheck;
}

export type CallManager = ReturnType<typeof createCallManager>;

/**
 * The one 1:1 call that a device can have:
 *
 *   idle ─ startCall → calling ─ the meeting names who answered ─┐
 *     └─── invite ───→ ringing ─ accept ──────────────────────────┴→ connecting ─ sound → connected
 *
 *   any of them ─ hang-up, end of the meeting, timeout, failure → ending → ended → idle
 *
 * The meeting on the media server decides who answered and when the call is over. Messages only
 * invite people, and tell how a call ended in case a device hasn't heard it from the meeting.
 * Events that change the call are handled one after another in a queue.
 */
export function createCallManager(ports: CallManagerPorts) {
  const { selfDid, deviceId, meetings, signaling, media, recovery } = ports;
  const { startDevices, notify, shouldRing, isInMeeting } = ports;
  const crypto = createMediaCrypto();
  const call = createCurrentCall({ stallMonitor: createStallMonitor() });
  // `finishCall` is created further down, because it needs the parts that call `finish`.
  const finish: FinishCall = (end) => finishCall(end);

  const queue = createCallQueue({ onFailure: endAfterFailure });
  const records = createCallRecords({ onRecord: ports.onRecord, shouldRing });
  const timers = createCallTimers({ call, queue, meetings, finish });
  const callMedia = createCallMedia({
    selfDid,
    call,
    queue,
    timers,
    media,
    meetings,
    recovery,
    crypto,
    startDevices,
    finish,
  });
  const answering = createAnswering({
    call,
    queue,
    timers,
    callMedia,
    media,
    meetings,
    recovery,
    finish,
  });
  const { isAnswered } = answering;
  const finishCall = createFinishCall({
    call,
    timers,
    callMedia,
    records,
    meetings,
    recovery,
    isAnswered,
  });
  const localEnd = createLocalEnd({ call, queue, callMedia, meetings, recovery, finish });
  const startCall = createDial({
    selfDid,
    call,
    queue,
    timers,
    callMedia,
    localEnd,
    media,
    meetings,
    signaling,
    recovery,
    crypto,
    isInMeeting,
  });
  const admit = createAdmission({
    selfDid,
    call,
    queue,
    timers,
    callMedia,
    records,
    media,
    meetings,
    recovery,
    isInMeeting,
    knowsMeeting: ports.knowsMeeting,
    hasAcceptedAnother: ports.hasAcceptedAnother,
    takeServerCheck: ports.takeServerCheck,
  });
  const events = createCallEvents({
    deviceId,
    call,
    queue,
    timers,
    callMedia,
    records,
    finish,
    admit,
    shouldRing,
    notify,
  });
  meetings.subscribe(events.onMeeting);

  async function endAfterFailure(label: string, error: unknown): Promise<void> {
    const lastError = messageOf(error);
    console.warn('[call] 事件处理异常,强制收尾:', lastError);
    const ctx = { label, err: lastError.slice(0, 160) };
    pushLog('call', 'warn', 'handler threw', { ctx });
    await finish({ result: 'failed', lastError }).catch((worse) => {
      logFailure('[call] 收尾也失败,直接重置:')(worse);
      call.set(noCall());
    });
  }

  return {
    getState: call.get,
    onStateChange: call.onChange,

    startCall,
    captureAcceptClick: answering.captureAcceptClick,
    markAccepting: answering.markAccepting,
    markAcceptFailed: answering.markAcceptFailed,
    accept: answering.accept,
    reject: localEnd.reject,
    giveWay: localEnd.giveWay,
    hangup: localEnd.hangup,

    /**
     * Doesn't add anybody yet: it only checks and logs, because there is no signal that could send
     * new media keys to the other participants.
     */
    async addParticipant(meetingId: string, did: Did): Promise<void> {
      const { phase, isCaller, mmsRecipients } = call.get();
      if (!call.isIn(meetingId, 'connected')) {
        console.warn(`[call] addParticipant 时机不对(phase=${phase}),忽略`);
      } else if (!isCaller) {
        console.warn('[call] 本端不是主持人,不能加人');
      } else if (mmsRecipients.has(canonicalDid(did))) {
        console.warn('[call] 加人名单里没有新面孔,跳过 rekey');
      } else {
        console.warn('[call] addParticipant: no key distribution', meetingId.slice(0, 8));
      }
    },

    onSignal: events.onSignal,

    /**
     * Drops the call, because the account is being signed out. The chat shows it after the next
     * sign-in, when `recovery` has found out how it ended.
     */
    reset(): void {
      const { meetingId } = call.get();
      if (meetingId) {
        // The sound stops now, because leaving the meeting has to wait for its server.
        callMedia.silence(meetingId);
        meetings.close(meetingId).catch(logFailure('[call] meeting reset failed'));
      }
      timers.stopRinging();
      timers.stopConnecting();
      callMedia.reset();
      records.close();
      events.forget();
      call.set(noCall());
    },
  };
}
