import { equals } from 'uint8arrays/equals';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid, type Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { pause } from '@/lib/wait';
import type { CallTerminalRecovery } from '@/services/call/runtime/call-terminal-recovery';
import type { takeServerCheck } from '@/services/call/signals/server-checks';
import type { InboundCallSignal } from '@/services/call/signals/signaling-client';
import { isTerminalSnapshot } from '@/services/meeting/meeting-frames';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import {
  type InviteWindow,
  ResultCode,
  SignalType,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { goOn, logConnectStage } from './call-log';
import { DEFAULT_RING_TIMEOUT_MS } from './call-manager-limits';
import type { CallEndRecord, CallMediaPort, CallMediaType } from './call-manager-types';
import type { CallMedia } from './call-media';
import type { CallQueue } from './call-queue';
import type { CallRecords } from './call-records';
import type { CallTimers } from './call-timers';
import { type CurrentCall, noCall } from './current-call';
import { endOfMeeting } from './meeting-end';

const ID_BYTES = 16;
const SECRET_BYTES = 32;

interface AdmissionPorts {
  selfDid: Did;
  call: CurrentCall;
  queue: CallQueue;
  timers: CallTimers;
  callMedia: CallMedia;
  records: CallRecords;
  media: Pick<CallMediaPort, 'prewarm' | 'standby'>;
  meetings: Pick<OneToOneMeetings, 'open' | 'signal' | 'snapshot' | 'now' | 'close'>;
  recovery: Pick<CallTerminalRecovery, 'track'>;
  /** Whether this device is in a group meeting. */
  isInMeeting(): boolean;
  /** Whether this device has joined the group meeting with this id, or was invited to it. */
  knowsMeeting(meetingId: string): boolean;
  hasAcceptedAnother(caller: Did): boolean;
  takeServerCheck: typeof takeServerCheck;
}

/** The fields that every valid invite has. */
interface Invite {
  meetingId: string;
  /** The caller's DID in canonical form. */
  caller: Did;
  mediaType: CallMediaType;
  apiUrl: string;
  peerId: string;
  wsUrl: string | undefined;
  instanceId: Uint8Array;
  window: InviteWindow;
  mms: Uint8Array;
  generation: number;
}

type Refusal = Pick<CallEndRecord, 'result' | 'durationMs'>;

const BUSY: Refusal = { result: 'busy' };
/**
 * How long the phone rings before this device enters the call's room. Entering blocks the thread
 * for a while, which would delay the ringtone.
 */
const STANDBY_AFTER_MS = 600;

/**
 * Checks an invite before the callee's phone rings:
 *
 *   complete and fresh? → save it → does the meeting confirm it? → is this phone free? → ring
 *
 * Only the last two steps wait in the queue of the current call. So a media server that doesn't
 * answer delays only its own invite.
 */
export function createAdmission(ports: AdmissionPorts) {
  const { selfDid, call, queue, timers, callMedia, records, media, meetings, recovery } = ports;
  const { isInMeeting, knowsMeeting, hasAcceptedAnother } = ports;

  function refuse(
    { meetingId, caller, mediaType }: Invite,
    refusal: Refusal,
    ts = serverTimeNow(),
  ): void {
    const about = { meetingId, peerDid: caller, mediaType, direction: 'incoming' } as const;
    records.write({ ...about, ts, ...refusal });
  }

  async function fail(invite: Invite, error: unknown): Promise<void> {
    const { meetingId } = invite;
    logFailure('[call] centralized invite admission failed', { meetingId })(error);
    refuse(invite, { result: hasCode(error, ResultCode.RESULT_CODE_BUSY) ? 'busy' : 'failed' });
    await meetings.close(meetingId).catch(goOn);
  }

  const isBusyFor = (caller: Did): boolean =>
    call.get().phase !== 'idle' || isInMeeting() || hasAcceptedAnother(caller);

  async function enterMeeting(invite: Invite): Promise<void> {
    const { meetingId, caller, apiUrl, peerId } = invite;
    // Checked before the server is asked whether the invite's meeting exists. If the user's current
    // call ends meanwhile, the new caller still gets a busy signal.
    const wasBusy = isBusyFor(caller);
    await meetings.open(meetingId, caller, apiUrl, peerId, false);
    const answer = await queue('invite', async () => decide(invite, wasBusy));
    if (answer === 'rings') return;
    if (answer === BUSY) {
      await meetings.signal(meetingId, SignalType.SIGNAL_TYPE_BUSY).catch(goOn);
    }
    await meetings.close(meetingId).catch(goOn);
  }

  /**
   * Lets the phone ring, or refuses the invite. Returns undefined if this device has left the
   * meeting, the chat history already tells how the call ended, or the user is signing out. Must
   * not throw, because it runs in `queue`, which ends the current call if a task fails.
   */
  function decide(invite: Invite, wasBusy: boolean): Refusal | 'rings' | undefined {
    const { meetingId } = invite;
    const snapshot = meetings.snapshot(meetingId);
    if (!snapshot || records.has(meetingId)) return undefined;
    const refusal = reasonToRefuse(invite, snapshot, wasBusy);
    if (refusal) refuse(invite, refusal);
    else ring(invite);
    return refusal ?? 'rings';
  }

  function reasonToRefuse(
    invite: Invite,
    snapshot: Snapshot,
    wasBusy: boolean,
  ): Refusal | undefined {
    if (isTerminalSnapshot(snapshot)) return endOfMeeting(snapshot);
    const difference = differenceOf(invite, snapshot);
    if (difference) {
      console.warn('[call] centralized invite admission failed', invite.meetingId, difference);
      return { result: 'failed' };
    }
    if (snapshot.answeredBy) return { result: 'answered_elsewhere' };
    if (wasBusy || isBusyFor(invite.caller)) return BUSY;
    const isLate = meetings.now(invite.meetingId) > Number(invite.window.deadlineMs);
    return isLate ? { result: 'missed' } : undefined;
  }

  /**
   * Describes for the log how the invite contradicts its meeting on the server. Undefined if it
   * doesn't.
   */
  function differenceOf(
    { caller, instanceId, window }: Invite,
    snapshot: Snapshot,
  ): string | undefined {
    const { creator, calleeDid, invitations } = snapshot;
    const isBound =
      equals(snapshot.instanceId, instanceId) && creator?.did === caller && calleeDid === selfDid;
    if (!isBound) return 'invite snapshot binding mismatch';

    const { inviteId, startedAtMs, deadlineMs } = window;
    const isOpen = invitations.some(
      (open) =>
        equals(open.inviteId, inviteId) &&
        open.startedAtMs === startedAtMs &&
        open.deadlineMs === deadlineMs,
    );
    return isOpen ? undefined : 'invite window mismatch';
  }

  function ring(invite: Invite): void {
    const { meetingId, caller, mediaType, wsUrl, mms, generation, window } = invite;
    if (wsUrl) void media.prewarm(wsUrl, meetingId).catch(goOn);
    callMedia.rememberSecret(generation, mms);
    call.set({
      ...noCall(),
      phase: 'ringing',
      meetingId,
      peerDid: caller,
      mediaType,
      startedAt: serverTimeNow(),
      generation,
      mmsRecipients: new Set([selfDid, caller]),
    });
    // The caller chose this server, so a wrong clock there must not make the phone ring for hours.
    const leftMs = Number(window.deadlineMs) - meetings.now(meetingId);
    timers.ring(meetingId, Math.min(leftMs, DEFAULT_RING_TIMEOUT_MS));
    void meetings.signal(meetingId, SignalType.SIGNAL_TYPE_RINGING).catch(goOn);
    void startStandby(meetingId);
  }

  /**
   * Enters the room while the phone still rings, so that sound starts as soon as the user answers.
   * If this fails, the call only takes longer to connect.
   */
  async function startStandby(meetingId: string): Promise<void> {
    await pause(STANDBY_AFTER_MS);
    if (!media.standby || !call.isIn(meetingId, 'ringing')) return;
    const startedAt = nowMonotonic();
    const checkLive = () => {
      if (!call.isCurrent(meetingId)) throw new Error('standby canceled');
    };
    const onKeyProvider = callMedia.giveKeys(meetingId, checkLive);
    let reason = 'refused';
    const isUp = await media.standby({ meetingId, onKeyProvider }).catch((error) => {
      reason = 'threw';
      logFailure('[call] standby failed (answer falls back to the normal join):')(error);
      return false;
    });
    const fields = { ms: Math.round(nowMonotonic() - startedAt), role: 'callee' };
    if (isUp) logConnectStage(meetingId, 'standby_ready', fields);
    else logConnectStage(meetingId, 'standby_unavailable', { ...fields, reason }, 'warn');
  }

  /**
   * Resolves as soon as the invite is saved, so that the call gets a record even if the app is
   * killed. Whether it rings is decided afterwards, so that other invites don't have to wait.
   */
  return async (signal: InboundCallSignal): Promise<void> => {
    const { meetingId } = signal.signal;
    // Each call has a new meeting. If this one is already known, the call's end was reported before
    // the invite arrived, or a stranger wants to disturb a group meeting of this device.
    if (records.has(meetingId) || knowsMeeting(meetingId)) return;
    const invite = readInvite(signal);
    if (!invite) {
      console.warn('[call] invalid centralized invite', meetingId);
      return;
    }
    const { caller, mediaType, apiUrl, peerId, instanceId, window } = invite;
    const deadlineMs = Number(window.deadlineMs);
    if (serverTimeNow() > deadlineMs) return refuse(invite, { result: 'missed' }, deadlineMs);
    const endCheck = ports.takeServerCheck(caller);
    if (!endCheck) return refuse(invite, { result: 'missed' });
    try {
      await recovery.track({
        meetingId,
        peerDid: caller,
        callerDid: caller,
        mediaType,
        apiUrl,
        peerId,
        deadlineMs,
        instanceId: [...instanceId],
        connectedAtMs: 0,
        lastObservedMs: serverTimeNow(),
        participant: false,
      });
    } catch (error) {
      endCheck();
      return fail(invite, error);
    }
    void enterMeeting(invite)
      .catch((error) => fail(invite, error))
      .finally(endCheck);
  };
}

function readInvite({ peerDid, mediaType = 'audio', signal }: InboundCallSignal): Invite | null {
  const { meetingId, sfuApiUrl, sfuPeerId, sfuWsUrl, instanceId, inviteWindow, mms } = signal;
  if (!sfuApiUrl || !sfuPeerId || !instanceId || !inviteWindow || !mms) return null;
  const { inviteId, startedAtMs, deadlineMs } = inviteWindow;
  const isSound =
    instanceId.length === ID_BYTES &&
    mms.length === SECRET_BYTES &&
    inviteId.length === ID_BYTES &&
    deadlineMs - startedAtMs === BigInt(DEFAULT_RING_TIMEOUT_MS);
  if (!isSound) return null;
  return {
    meetingId,
    caller: canonicalDid(peerDid),
    mediaType,
    apiUrl: sfuApiUrl,
    peerId: sfuPeerId,
    wsUrl: sfuWsUrl,
    instanceId,
    window: inviteWindow,
    // A copy, because the call overwrites its secret when it ends, while `signal` may still be in
    // use.
    mms: mms.slice(),
    generation: signal.generation ?? 0,
  };
}
