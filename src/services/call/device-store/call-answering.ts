import { logFailure } from '@/lib/errors';
import type { CallManager } from '@/services/call/call-manager';
import { askCallPermissionSettings } from '@/services/call/call-permission-prompt';
import type { AnswerSource } from '@/services/call/manager/call-manager-types';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import type { CallCamera } from './call-camera';
import { showCallNotice } from './call-notice';
import type { CallRinger } from './call-ringer';
import type { CallStoreState } from './call-store-state';
import type { CallStorePorts } from './call-store-types';

interface CallAnsweringPorts extends Pick<CallStorePorts, 'permissions' | 'door'> {
  state: Pick<CallStoreState, 'get' | 'machines'>;
  ringer: CallRinger;
  camera: CallCamera;
}

/**
 * What happens to a ringing call after the user was asked for permissions. "wait": nothing yet, so
 * that the user can answer again, for example after allowing the microphone in the system's
 * settings. The ringtone stays off.
 */
type Decision = 'accept' | 'reject' | 'wait';

export type CallAnswering = ReturnType<typeof createCallAnswering>;

/** Asks for the permissions that a ringing call needs, then answers it. */
export function createCallAnswering(ports: CallAnsweringPorts) {
  const { state, ringer, camera, permissions, door } = ports;
  /** Meeting ids of calls that are being answered. */
  const underWay = new Set<string>();

  /**
   * Asks for the permissions and decides whether the call can be answered. It needs a microphone,
   * but works without a camera.
   */
  async function decide(meetingId: string, isActive: () => boolean): Promise<Decision> {
    const microphone = await permissions.ensureCallPermissions('audio');
    if (!isActive()) return 'wait';
    if (!microphone.ok) {
      if (microphone.isMissing) {
        showCallNotice('没有可用的麦克风');
        return 'wait';
      }
      return microphone.needsSettings ? offerSettings('mic', 'reject', isActive) : 'reject';
    }
    if (state.get().call.mediaType !== 'video') return 'accept';

    const result = await permissions.ensureCallPermissions('video', true);
    if (!isActive()) return 'wait';
    const isAllowed = result.ok && result.cameraAllowed !== false;
    if (result.ok && result.isCameraMissing) showCallNotice('没有可用的摄像头');
    if (!isAllowed && result.ok && result.cameraNeedsSettings) {
      if ((await offerSettings('video', 'accept', isActive)) === 'wait') return 'wait';
    }
    camera.noteAnswer(meetingId, isAllowed);
    return 'accept';
  }

  async function offerSettings(
    scene: 'mic' | 'video',
    whenDeclined: Decision,
    isActive: () => boolean,
  ): Promise<Decision> {
    const choice = await askCallPermissionSettings(scene);
    if (choice === 'canceled' || !isActive()) return 'wait';
    if (choice === 'decline') return whenDeclined;
    await permissions.openAppSettings();
    return 'wait';
  }

  async function answer(
    manager: CallManager,
    meetingId: string,
    source: AnswerSource,
  ): Promise<void> {
    const isActive = () => {
      const { call } = state.get();
      const isSame = state.machines()?.manager === manager && call.meetingId === meetingId;
      return isSame && call.phase === 'ringing';
    };
    // The time of the tap decides whether the answer was in time, however long the permission
    // dialogs take.
    if (!manager.captureAcceptClick(meetingId)) return;
    void ringer.stop();
    try {
      const decision = await measureCallStep(meetingId, 'accept_permissions', () =>
        decide(meetingId, isActive),
      );
      if (decision === 'wait' || !isActive()) manager.markAcceptFailed(meetingId);
      else if (decision === 'reject') await manager.reject(meetingId);
      else {
        manager.markAccepting(meetingId, source);
        door.userJoins(meetingId, state.get().call.mediaType);
        await manager.accept(meetingId);
      }
    } catch (error) {
      logFailure('[call] 接听失败,已复位接听态并恢复响铃:')(error);
      if (isActive() && manager.markAcceptFailed(meetingId)) await ringer.ring();
    }
  }

  return {
    /** Answers the call, unless it no longer rings. */
    accept(manager: CallManager, meetingId: string, source: AnswerSource): void {
      if (underWay.has(meetingId)) return;
      underWay.add(meetingId);
      void answer(manager, meetingId, source).finally(() => underWay.delete(meetingId));
    },
  };
}
