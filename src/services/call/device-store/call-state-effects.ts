import { t } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { cancelCallPermissionSettings } from '@/services/call/call-permission-prompt';
import type { CallEndResult, CallState } from '@/services/call/manager/call-manager-types';
import { isConnectionFailedReason, isDeactivatedReason } from '@/services/call/view/call-texts';
import { HEALTHY_CALL } from '@/services/call-media/network-health';
import type { CallCamera } from './call-camera';
import type { CallDevices } from './call-devices';
import type { CallRinger } from './call-ringer';
import { type CallStoreState, isLivePhase } from './call-store-state';
import type { CallOutcome, CallStorePorts } from './call-store-types';

interface CallEffectsPorts extends Pick<CallStorePorts, 'foreground' | 'door' | 'nameOf'> {
  state: CallStoreState;
  ringer: CallRinger;
  devices: CallDevices;
  camera: CallCamera;
}

export type CallStateEffects = ReturnType<typeof createCallStateEffects>;

/**
 * Everything that follows from the phase of the call:
 *
 *   ringing      ringtone
 *   calling      ringback tone for the caller
 *   live         camera of a video call, and the peer's name in the notification. Notification
 *                and microphone were already started while the call was being connected
 *   over         all of it off, and a card with the reason if the call failed
 */
export function createCallStateEffects(ports: CallEffectsPorts) {
  const { state, ringer, devices, camera, foreground, door, nameOf } = ports;
  /**
   * The result of the call that is just ending. The call manager reports it before the phase
   * "ended".
   */
  let result: CallEndResult | null = null;
  /**
   * An object that stands for the current call. It is replaced when the call is connected and when
   * it ends, so that unfinished steps of an older call notice that they must stop.
   */
  let liveRun = {};

  /** What the card about the last call shows after this change. A new call hides the card. */
  function outcomeAfter(before: CallState, next: CallState): CallOutcome | null {
    const { phase, lastError } = next;
    if (phase === 'idle') return state.get().outcome;
    if (phase !== 'ending' && phase !== 'ended') return null;

    const ended = phase === 'ended' ? result : null;
    if (ended) result = null;
    const { peerDid, mediaType, isCaller } = before;
    if (isConnectionFailedReason(lastError)) {
      return { result: 'failed', connectionFailed: true, peerDid, mediaType };
    }
    if (isDeactivatedReason(lastError)) {
      return { result: 'failed', deactivated: true, peerDid, mediaType };
    }
    return isCaller && isFailure(ended) ? { result: ended, peerDid, mediaType } : null;
  }

  async function goLive(call: CallState): Promise<void> {
    const run = liveRun;
    const [text] = await Promise.all([nameOf(call.peerDid), devices.start(call)]);
    if (run !== liveRun) {
      return console.log('[call] left live during device.start; skip the foreground service');
    }
    if (call.mediaType === 'video') {
      const started = camera.enable(call.meetingId, { asAnswered: true });
      started.catch(logFailure('[call] camera startup failed:'));
    }
    const { cameraOn, permissionDenied } = state.get().devices;
    await foreground.begin({
      title: t(call.mediaType === 'video' ? '视频通话中' : '语音通话中'),
      text,
      withCamera: cameraOn,
      micGranted: permissionDenied !== 'microphone',
    });
    if (run === liveRun) await camera.keepInBackground();
  }

  async function onPhase(before: CallState, next: CallState): Promise<void> {
    const entered = (phase: CallState['phase']) => next.phase === phase && before.phase !== phase;
    const left = (phase: CallState['phase']) => before.phase === phase && next.phase !== phase;

    if (entered('ringing') && !next.accepting) void ringer.ringFor(next.meetingId);
    if (left('ringing')) void ringer.stop();
    if (entered('calling')) {
      const isOnSpeaker = state.get().devices.audioOutput === 'speaker';
      const ringing = ringer.ringBack(next.meetingId, isOnSpeaker);
      ringing.catch(logFailure('[call] ringback failed:'));
    }
    if (left('calling')) void foreground.stopRingback();
    if (entered('idle')) devices.reset();

    const [wasLive, isLive] = [isLivePhase(before.phase), isLivePhase(next.phase)];
    if (wasLive !== isLive) liveRun = {};
    const failedBefore = next.phase === 'ending' && devices.hasStarted(next.meetingId);
    if ((wasLive && !isLive) || failedBefore) {
      await Promise.all([devices.stop(), foreground.end()]);
    }
    if (isLive && !wasLive) await goLive(next);
  }

  return {
    noteCallResult(next: CallEndResult): void {
      result = next;
      state.patch({ lastResult: next });
    },

    /**
     * Shows the call's new state on the call screens, and starts or stops sounds, microphone and
     * camera to match it. Must be called for every state change of the call manager.
     */
    follow(next: CallState): void {
      const { call: before } = state.get();
      const isOther = next.meetingId !== before.meetingId || next.phase === 'idle';
      if (next.phase === 'ending' || next.phase === 'idle') {
        cancelCallPermissionSettings();
        camera.forget();
        door.leave(before.meetingId);
      }
      const machines = state.machines();
      machines?.peerWatch.observeCall(next);
      machines?.peerLinkWatch.observeCall(next);
      state.patch({
        call: next,
        outcome: outcomeAfter(before, next),
        ...(isOther && { health: HEALTHY_CALL, isReconnecting: false }),
      });
      onPhase(before, next).catch(logFailure('[call] 相位副作用失败:'));
    },
  };
}

const isFailure = (result: CallEndResult | null): result is CallOutcome['result'] =>
  result === 'busy' || result === 'missed' || result === 'failed' || result === 'rejected';
