import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { canonicalDid, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import type { CallManager } from '@/services/call/call-manager';
import { askCallPermissionSettings } from '@/services/call/call-permission-prompt';
import type { AnswerSource, CallMediaType } from '@/services/call/manager/call-manager-types';
import { outgoingGuardMessage } from '@/services/call/outgoing-guard';
import { canStartOutgoing } from '@/services/call/view/call-view-rules';
import { deriveLocalCallView } from '@/services/call/view/local-call-view';
import type { CallAnswering } from './call-answering';
import type { CallCamera } from './call-camera';
import type { CallDevices } from './call-devices';
import type { CallMachines, CallStoreState } from './call-store-state';
import type { CallStorePorts } from './call-store-types';

/** The longest time that joining a meeting waits until the call has left its room. */
const MAKE_WAY_MS = 2000;

interface CallActionsPorts
  extends Pick<
    CallStorePorts,
    'foreground' | 'permissions' | 'door' | 'redialThrottle' | 'isBlocked' | 'readViewSources'
  > {
  state: CallStoreState;
  whenBound(): Promise<unknown>;
  devices: CallDevices;
  camera: CallCamera;
  answering: CallAnswering;
}

/**
 * What the user can do with the 1:1 call: from the app's screens, from notifications and from the
 * system's call screen. Results appear in the store.
 */
export function createCallActions(ports: CallActionsPorts) {
  const { state, devices, camera, answering, foreground, permissions, door } = ports;
  let isStarting = false;

  /**
   * The objects that run this user's calls. If there are none, there is no call to act on either,
   * so this returns null and logs the command.
   */
  function machinesFor(command: string): CallMachines | null {
    const machines = state.machines();
    if (!machines) console.log('[call.store] no call runtime, ignored:', command);
    return machines;
  }

  /** Why this person can't be called now, as a translated text. Null if they can. */
  async function refusalOf(peer: Did): Promise<string | null> {
    const view = deriveLocalCallView(await ports.readViewSources(), serverTimeNow());
    const isFree = state.get().call.phase === 'idle' && canStartOutgoing(view);
    if (!isFree) return t('当前正在通话中');
    const blocked = outgoingGuardMessage(ports.isBlocked(peer));
    if (blocked) return blocked;
    const turn = ports.redialThrottle.check(peer, serverTimeNow());
    if (turn.ok) return null;
    return t('操作过于频繁，请 {sec} 秒后再试', { sec: Math.ceil(turn.waitMs / 1000) });
  }

  async function call(manager: CallManager, did: Did, mediaType: CallMediaType): Promise<void> {
    const isCurrent = () => state.machines()?.manager === manager;
    const peer = canonicalDid(did);
    const startBlocked = await refusalOf(peer);
    if (startBlocked) {
      console.log('[call.store] 主叫前置拦下:', startBlocked);
      return state.patch({ startBlocked });
    }
    if (!isCurrent()) return;
    const microphone = await permissions.ensureCallPermissions('audio');
    if (!isCurrent()) return;
    if (!microphone.ok) {
      console.log('[call.store] 缺麦克风权限,不发起通话');
      if (microphone.isMissing) return state.patch({ startBlocked: t('没有可用的麦克风') });
      // The user has just refused the permission, so no message is needed.
      if (!microphone.needsSettings) return;
      const choice = await askCallPermissionSettings('mic');
      if (choice === 'settings') await permissions.openAppSettings();
      return;
    }
    ports.redialThrottle.note(peer, serverTimeNow());
    await manager.startCall(peer, mediaType, (meetingId) => door.userJoins(meetingId, mediaType));
  }

  /**
   * Calls a person. Right after the app was opened, the code for calls may still be loading, so
   * this waits for it.
   */
  async function callWhenBound(peer: Did, mediaType: CallMediaType): Promise<void> {
    if (!state.machines()) await ports.whenBound();
    const machines = state.machines();
    if (!machines) throw new Error('no call runtime');
    await call(machines.manager, peer, mediaType);
  }

  function start(peer: Did, mediaType: CallMediaType): void {
    if (isStarting) return;
    isStarting = true;
    callWhenBound(peer, mediaType)
      .catch((error) => {
        logFailure('[call] outgoing permission/start failed:')(error);
        state.patch({ startBlocked: t('操作失败，请重试') });
      })
      .finally(() => {
        isStarting = false;
      });
  }

  const isLive = (): boolean => state.isLive(state.get().call.meetingId);

  async function setMic(on: boolean): Promise<boolean> {
    const machines = machinesFor('setMic');
    if (!machines || !isLive()) return false;
    const { meetingId } = state.get().call;
    if (on) door.userTurnsOn(meetingId, 'audio');
    else door.turnOff(meetingId, 'audio');
    await machines.devices.setMic(on);
    return machines.devices.getState().micOn === on;
  }

  return {
    start,

    /** After a failed call, calls the same person again. */
    redial(): void {
      const { outcome } = state.get();
      if (outcome) start(outcome.peerDid, outcome.mediaType);
    },

    accept(meetingId: string, source: AnswerSource = 'in-app'): void {
      const machines = machinesFor('accept');
      if (machines) answering.accept(machines.manager, meetingId, source);
    },
    reject: async (meetingId: string): Promise<void> =>
      machinesFor('reject')?.manager.reject(meetingId),
    hangup: async (meetingId: string): Promise<void> =>
      machinesFor('hangup')?.manager.hangup(meetingId),
    addParticipant: async (meetingId: string, did: Did): Promise<void> =>
      machinesFor('addParticipant')?.manager.addParticipant(meetingId, did),

    /**
     * Ends the call, or declines one that rings, when the user starts or joins a group meeting:
     * this device can be in only one room at a time, and has one microphone.
     */
    async makeWayForMeeting(): Promise<void> {
      const { phase, meetingId } = state.get().call;
      if (phase === 'idle') return;
      await Promise.race([state.machines()?.manager.giveWay(meetingId), pause(MAKE_WAY_MS)]);
    },

    toggleMic(): void {
      const machines = machinesFor('toggleMic');
      if (machines) void setMic(!machines.devices.getState().micOn);
    },
    /** Mutes or unmutes the call. Resolves to whether the microphone is now in the wanted state. */
    setMic,

    toggleCamera(): void {
      const machines = machinesFor('toggleCamera');
      if (!machines || !isLive()) return;
      const { cameraOn } = machines.devices.getState();
      const turned = cameraOn
        ? machines.devices.setCamera(false)
        : camera.enable(state.get().call.meetingId);
      turned.catch(logFailure('[call] camera toggle failed:'));
    },
    /**
     * Turns on the camera if the user has just allowed it in the system's settings. Call this
     * whenever they return to the app.
     */
    resumeCameraFromSettings(): void {
      camera.resumeFromSettings().catch(logFailure('[call] camera settings return failed:'));
    },
    switchCamera: (): void => void machinesFor('switchCamera')?.devices.switchCamera(),

    async toggleAudioOutput(): Promise<void> {
      const machines = machinesFor('toggleAudioOutput');
      if (!machines) return;
      await machines.devices.toggleAudioOutput();
      const { audioOutput } = machines.devices.getState();
      const { phase } = state.get().call;
      if (phase === 'calling' || phase === 'connecting') devices.chooseOutput(audioOutput);
      if (phase === 'calling') await foreground.setRingbackSpeaker(audioOutput === 'speaker');
    },

    clearPermissionDenied: (): void => state.machines()?.devices.clearPermissionDenied(),
    dismissOutcome: (): void => state.patch({ outcome: null }),
    clearStartBlocked: (): void => state.patch({ startBlocked: null }),
    dismissOtherDevice: (): void => state.patch({ isOtherDeviceBusy: false }),
    openSettings: (): void => void permissions.openAppSettings(),
  };
}
