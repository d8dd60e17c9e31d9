import { serverTimeNow } from '@/core/server-clock';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid, type Did } from '@/lib/did';
import { hasCode, messageOf } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { pause } from '@/lib/wait';
import { isCallGateRejection } from '@/services/call/light-push-failure';
import type { CallTerminalRecovery } from '@/services/call/runtime/call-terminal-recovery';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import type { MediaCrypto } from '@/services/call-media/media-crypto';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { type InviteWindow, ResultCode, SignalType } from '@/services/wire/gen/signal-v1-meeting';
import { goOn, logConnectStage } from './call-log';
import { unreachableReason } from './call-manager-limits';
import type { CallMediaPort, CallMediaType } from './call-manager-types';
import type { CallMedia } from './call-media';
import type { CallQueue } from './call-queue';
import type { CallTimers } from './call-timers';
import { type CurrentCall, noCall } from './current-call';
import type { LocalEnd } from './local-end';
import { attemptSfu } from './sfu-attempts';

const INVITE_RETRIES = 25;
const INVITE_RETRY_MS = 200;
/**
 * How long the caller's device may take to enter the room. Before its first call, a browser has to
 * download the code for sound and video, which takes long on a slow connection.
 */
const ENTRY_MS = 30_000;

interface DialPorts {
  selfDid: Did;
  call: CurrentCall;
  queue: CallQueue;
  timers: CallTimers;
  callMedia: CallMedia;
  localEnd: LocalEnd;
  media: Pick<CallMediaPort, 'locate' | 'prewarm'>;
  meetings: Pick<OneToOneMeetings, 'open' | 'invite' | 'snapshot' | 'now'>;
  signaling: Pick<SignalingClient, 'warmInvite' | 'invite'>;
  recovery: Pick<CallTerminalRecovery, 'track'>;
  crypto: Pick<MediaCrypto, 'newMeetingSecret'>;
  /** Whether this device is in a group meeting. */
  isInMeeting(): boolean;
}

type OnBegin = (meetingId: string) => void;

interface Dialed {
  meetingId: string;
  peerDid: Did;
  mediaType: CallMediaType;
  mms: Uint8Array;
}

/**
 * Places a call, until somebody answers:
 *
 *   media server → meeting → invite window → call saved on disk → invite to the peer's devices
 *                      └──→ this device enters the room, muted
 *
 * The invite window is the time in which the peer can answer. The server opens it only after this
 * device has entered the room. If the user hangs up, the call stops at the next step.
 */
export function createDial(ports: DialPorts) {
  const { selfDid, call, queue, timers, callMedia, localEnd, media, meetings } = ports;
  const { signaling, recovery, crypto, isInMeeting } = ports;

  function begin(
    peer: Did,
    mediaType: CallMediaType,
    onBegin: OnBegin,
    askedAt: number,
  ): Dialed | undefined {
    if (call.get().phase !== 'idle' || isInMeeting()) return undefined;
    const peerDid = canonicalDid(peer);
    const { mms, meetingIdStr: meetingId } = crypto.newMeetingSecret();
    const queuedMs = Math.round(nowMonotonic() - askedAt);
    logConnectStage(meetingId, 'dial_started', { role: 'caller', mediaType, queuedMs });
    callMedia.rememberSecret(0, mms);
    onBegin(meetingId);
    call.set({
      ...noCall(),
      phase: 'calling',
      meetingId,
      peerDid,
      mediaType,
      isCaller: true,
      startedAt: serverTimeNow(),
      mmsRecipients: new Set([selfDid, peerDid]),
    });
    return { meetingId, peerDid, mediaType, mms };
  }

  async function reach(
    { meetingId, peerDid, mediaType, mms }: Dialed,
    invited: Promise<void>,
  ): Promise<void> {
    const isWanted = () => call.isWanted(meetingId);
    const step = async <T>(name: string, run: () => Promise<T>): Promise<T> => {
      const result = await measureCallStep(meetingId, name, run);
      if (!isWanted()) throw new Error('call is over');
      return result;
    };

    signaling.warmInvite(peerDid);
    const locate = () => step('caller_locate', () => media.locate(meetingId));
    const { wsUrl, peerId, apiUrl } = await attemptSfu({
      name: 'locate',
      meetingId,
      isWanted,
      run: locate,
    });
    void media.prewarm(wsUrl, meetingId).catch(goOn);
    if (!apiUrl) throw new Error('SFU missing api_url');
    await step('caller_control_open', () =>
      meetings.open(meetingId, peerDid, apiUrl, peerId, true),
    );

    const { room, done } = callMedia.prepare(invited);
    done.catch((error) => giveUp(meetingId, error));
    const window = await step('caller_invite_window', () =>
      requestInviteWindow(meetingId, peerDid, room),
    );
    const { startedAtMs, deadlineMs, acceptUntilMs } = window;
    const instanceId = meetings.snapshot(meetingId)?.instanceId ?? new Uint8Array();
    await step('caller_recovery_save', () =>
      recovery.track({
        meetingId,
        peerDid,
        callerDid: selfDid,
        mediaType,
        apiUrl,
        peerId,
        deadlineMs: Number(deadlineMs),
        instanceId: [...instanceId],
        connectedAtMs: 0,
        lastObservedMs: serverTimeNow(),
        participant: true,
        isSilent: true,
      }),
    );

    const seq = await signaling.invite(peerDid, mediaType, {
      meetingId,
      sfuWsUrl: wsUrl,
      sfuApiUrl: apiUrl,
      sfuPeerId: peerId,
      mms,
      generation: 0,
      instanceId,
      inviteWindow: window,
      ttlMs: Number(deadlineMs - startedAtMs),
    });
    if (seq < 0) throw new Error('invite not delivered');
    if (isWanted()) timers.ring(meetingId, Number(acceptUntilMs) - meetings.now(meetingId) + 1);
  }

  /**
   * Asks the server to let the peer answer. The server refuses until this device is in the room, so
   * the request is repeated.
   */
  async function requestInviteWindow(
    meetingId: string,
    peerDid: Did,
    room: Promise<void>,
  ): Promise<InviteWindow> {
    // If this device can't enter the room, `giveUp` ends the call, so the error is ignored here.
    const entered = limitTime(room, ENTRY_MS, () => new Error('not in the room')).catch(() => {});

    for (let retry = 1; ; retry += 1) {
      try {
        return await meetings.invite(meetingId, peerDid);
      } catch (error) {
        const isTooEarly = hasCode(error, ResultCode.RESULT_CODE_INVALID_STATE);
        if (!isTooEarly || !call.isWanted(meetingId) || retry > INVITE_RETRIES) throw error;
        const about = `${meetingId.slice(0, 8)} ${retry}`;
        console.log('[call] invite window refused before room entry, retrying', about);
        // The server refuses the invite until it has noticed that this device has entered the room.
        await (retry === 1 ? entered : pause(INVITE_RETRY_MS));
        if (!call.isWanted(meetingId)) throw error;
      }
    }
  }

  async function giveUp(meetingId: string, error: unknown): Promise<void> {
    // If the peer has answered, the invite did arrive, even if the relay reported an error.
    if (!call.isIn(meetingId, 'calling')) return;
    console.warn('[call] centralized dial failed', meetingId, messageOf(error));
    await localEnd.end(meetingId, SignalType.SIGNAL_TYPE_CANCEL, {
      result: isCallGateRejection(error) ? 'missed' : 'failed',
      lastError: unreachableReason(error),
    });
  }

  /** Resolves when the peer has answered or the call is over. */
  const whileCalling = (meetingId: string): Promise<void> =>
    new Promise((resolve) => {
      const stop = call.onChange(() => {
        if (call.isIn(meetingId, 'calling')) return;
        stop();
        resolve();
      });
    });

  /**
   * Calls the peer. Resolves when the invite was sent or the call is over. Does nothing during
   * another call or a group meeting. `onBegin` learns the new call's meeting id. It has to open the
   * door to the microphone, or nobody will hear this device.
   */
  return async (
    peer: Did,
    mediaType: CallMediaType,
    onBegin: OnBegin = () => {},
  ): Promise<void> => {
    const askedAt = nowMonotonic();
    const dialed = await queue('dial', async () => begin(peer, mediaType, onBegin, askedAt));
    if (!dialed) return;
    const invited = createDeferred<void>();
    // Hanging up ends this function at once, so that the user can call again. Otherwise a relay
    // that is down would delay that for up to a minute.
    const noLongerCalling = whileCalling(dialed.meetingId).then(invited.resolve);
    const placed = reach(dialed, invited.promise)
      .catch((error) => giveUp(dialed.meetingId, error))
      .finally(invited.resolve);
    await Promise.race([placed, noLongerCalling]);
  };
}
