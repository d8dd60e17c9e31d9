import { t } from '@/i18n/i18n';
import { askCallPermissionSettings } from '@/services/call/call-permission-prompt';
import { showCallNotice } from './call-notice';
import type { CallStoreState } from './call-store-state';
import type { CallStorePorts } from './call-store-types';

interface CallCameraPorts
  extends Pick<CallStorePorts, 'foreground' | 'permissions' | 'door' | 'nameOf'> {
  state: Pick<CallStoreState, 'get' | 'machines' | 'isLive'>;
}

export type CallCamera = ReturnType<typeof createCallCamera>;

/** Turns on the camera during a call, after asking for the permission if necessary. */
export function createCallCamera(ports: CallCameraPorts) {
  const { state, foreground, permissions, door, nameOf } = ports;
  /** Meeting ids of calls whose user is being asked for the camera. */
  const asking = new Set<string>();
  /** Whether the user allowed the camera when answering, so that they aren't asked again. */
  let answer: { meetingId: string; allowed: boolean } | null = null;
  /** The call whose user has gone to the system's settings to allow the camera. */
  let awaitsSettings = '';

  async function turnOn(meetingId: string, asAnswered: boolean): Promise<void> {
    const machines = state.machines();
    const isActive = () => state.machines() === machines && state.isLive(meetingId);
    if (!machines || !isActive()) return;

    const known = asAnswered && answer?.meetingId === meetingId ? answer : null;
    const { allowed, needsSettings } = known ? { ...known, needsSettings: false } : await ask();
    if (!isActive()) return;
    if (allowed) {
      // From now on the user may turn the camera off and on again, even while it starts.
      asking.delete(meetingId);
      if (!asAnswered) door.userTurnsOn(meetingId, 'video');
      await machines.devices.setCamera(true);
      // The sound moves from the earpiece to the loudspeaker if a voice call becomes a video call.
      // A call that was answered with video uses the loudspeaker already.
      if (!asAnswered && isActive()) await machines.devices.leaveEar();
      if (isActive()) await keepInBackground();
      return;
    }

    machines.devices.noteCameraDenied();
    if (!needsSettings || (await askCallPermissionSettings('video')) !== 'settings') return;
    if (!isActive()) return;
    awaitsSettings = meetingId;
    await permissions.openAppSettings();
  }

  async function ask(): Promise<{ allowed: boolean; needsSettings: boolean }> {
    const result = await permissions.ensureCallPermissions('video', true);
    if (!result.ok) return { allowed: false, needsSettings: result.needsSettings };
    const { cameraAllowed = false, cameraNeedsSettings = false, isCameraMissing } = result;
    if (isCameraMissing) showCallNotice('没有可用的摄像头');
    return { allowed: cameraAllowed, needsSettings: cameraNeedsSettings };
  }

  async function enable(meetingId: string, { asAnswered = false } = {}): Promise<void> {
    if (asking.has(meetingId)) return;
    asking.add(meetingId);
    await turnOn(meetingId, asAnswered).finally(() => asking.delete(meetingId));
  }

  /** Keeps the camera on while the user is in another app. Otherwise Android would turn it off. */
  async function keepInBackground(): Promise<void> {
    const { peerDid, meetingId } = state.get().call;
    const text = await nameOf(peerDid);
    if (!state.get().devices.cameraOn || !state.isLive(meetingId)) return;
    await foreground.updateCamera(true, { title: t('视频通话中'), text });
  }

  return {
    enable,
    keepInBackground,

    noteAnswer(meetingId: string, allowed: boolean): void {
      answer = { meetingId, allowed };
    },

    /** Turns on the camera if the user has allowed it in the system's settings. */
    async resumeFromSettings(): Promise<void> {
      const meetingId = awaitsSettings;
      awaitsSettings = '';
      const isCurrent = () => meetingId !== '' && state.get().call.meetingId === meetingId;
      if (!isCurrent() || !(await permissions.cameraPermissionGranted())) return;
      if (isCurrent()) await enable(meetingId);
    },

    forget(): void {
      answer = null;
      awaitsSettings = '';
    },
  };
}
