import { logFailure } from '@/lib/errors';
import { createListeners } from '@/lib/listeners';
import type { CameraFacing } from '@/services/call-media/facing-restart';
import type { CallMediaType } from './manager/call-manager-types';

/**
 * After this many reports of a poor connection in a row, the camera turns off. Only the user turns
 * it on again.
 */
export const DEGRADE_AFTER_POOR = 2;

export type AudioOutput = 'earpiece' | 'speaker';

export interface CallDeviceState {
  readonly micOn: boolean;
  readonly cameraOn: boolean;
  readonly facing: CameraFacing;
  readonly audioOutput: AudioOutput;
  readonly quality: 'video' | 'audio-only';
  /** Whether the camera was turned off because of a weak network. */
  readonly degraded: boolean;
  readonly permissionDenied?: 'microphone' | 'camera';
}

export interface DeviceControllerPorts {
  media: {
    setMicrophoneEnabled(on: boolean): Promise<unknown>;
    setCameraEnabled(on: boolean, facing?: CameraFacing): Promise<unknown>;
    switchCamera(facing: CameraFacing): Promise<unknown>;
    setSpeakerphone(on: boolean, byUser?: boolean): Promise<unknown>;
    hasHeadset(): Promise<boolean>;
    getStats(): Promise<object>;
  };
  /**
   * Each function asks the user if necessary, and resolves to whether the app may use the
   * microphone or camera.
   */
  permissions: { ensureMicrophone(): Promise<boolean>; ensureCamera(): Promise<boolean> };
  /** Shows the user a short notice. The text is Chinese and is translated when it is shown. */
  notify(text: string): void;
}

export type DeviceController = ReturnType<typeof createDeviceController>;

export const INITIAL_DEVICES: CallDeviceState = {
  micOn: true,
  cameraOn: false,
  facing: 'front',
  audioOutput: 'earpiece',
  quality: 'video',
  degraded: false,
};

/**
 * Microphone, camera and loudspeaker of one call. The user's choice shows at once, and is reverted
 * if the device refuses.
 */
export function createDeviceController({ media, permissions, notify }: DeviceControllerPorts) {
  let state = INITIAL_DEVICES;
  const listeners = createListeners<[state: CallDeviceState]>('[device] 状态订阅者抛错:');
  /**
   * Stands for the current call. A new object at each start and stop tells unfinished steps of an
   * earlier call that they must not change anything.
   */
  let run = {};
  /**
   * Stand for the user's last switch of each device, so that an earlier one that finishes late has
   * no effect.
   */
  const wishes = { microphone: {}, camera: {} };
  let poorReports = 0;

  function patch(change: Partial<CallDeviceState>): void {
    state = { ...state, ...change };
    if (!state.permissionDenied) {
      const { permissionDenied: _, ...rest } = state;
      state = rest;
    }
    listeners.tell(state);
  }

  const pending = () => ({ permissionDenied: state.permissionDenied });

  /** Begins a switch. The returned function tells whether it is still the last one in this call. */
  function beginSwitch(device: keyof typeof wishes): () => boolean {
    const wish = {};
    wishes[device] = wish;
    const inRun = run;
    return () => wishes[device] === wish && run === inRun;
  }

  async function attempt(label: string, operate: () => Promise<unknown>): Promise<boolean> {
    try {
      await operate();
      return true;
    } catch (error) {
      logFailure(`[device] ${label} 失败:`)(error);
      return false;
    }
  }

  async function setMic(on: boolean): Promise<void> {
    const isLatest = beginSwitch('microphone');
    const granted = !on || (await permissions.ensureMicrophone());
    if (!isLatest()) return;
    if (!granted) return patch({ micOn: false, permissionDenied: 'microphone' });

    const { micOn } = state;
    patch({ micOn: on });
    const done = await attempt(on ? '取消静音' : '静音', () => media.setMicrophoneEnabled(on));
    if (done || !isLatest()) return;
    patch({ micOn });
    notify('麦克风切换失败');
  }

  async function setCamera(on: boolean): Promise<void> {
    const isLatest = beginSwitch('camera');
    const granted = !on || (await permissions.ensureCamera());
    if (!isLatest()) return;
    if (!granted) return noteCameraDenied();

    const { cameraOn } = state;
    patch({ cameraOn: on, ...(on && { permissionDenied: undefined }) });
    const done = await attempt(on ? '开摄像头' : '关摄像头', () =>
      media.setCameraEnabled(on, state.facing),
    );
    if (!isLatest()) return;
    if (!done) {
      patch({ cameraOn });
      notify('摄像头切换失败');
    } else if (on && state.quality === 'audio-only') patch({ quality: 'video', degraded: false });
  }

  const noteCameraDenied = () => patch({ cameraOn: false, permissionDenied: 'camera' });

  async function setAudioOutput(output: AudioOutput, byUser?: boolean): Promise<void> {
    const { audioOutput } = state;
    const inRun = run;
    patch({ audioOutput: output });
    const done = await attempt('切换音频出口', () =>
      media.setSpeakerphone(output === 'speaker', byUser),
    );
    if (!done && run === inRun) patch({ audioOutput });
  }

  async function openMicrophone(): Promise<void> {
    const isLatest = beginSwitch('microphone');
    const granted = await permissions.ensureMicrophone();
    // If the user has switched the microphone on or off while the permission was asked for, that
    // choice wins.
    if (!isLatest()) return;
    if (!granted) return patch({ micOn: false, permissionDenied: 'microphone' });

    const done = await attempt('开麦克风', () => media.setMicrophoneEnabled(true));
    if (isLatest()) patch({ micOn: done });
  }

  const hasHeadset = () => media.hasHeadset().catch(logFailure('[device] 查找耳机失败:'));

  /** Chooses the headphones instead of the loudspeaker, if some are connected. */
  async function preferHeadset(): Promise<void> {
    const inRun = run;
    if ((await hasHeadset()) && run === inRun) patch({ audioOutput: 'earpiece' });
  }

  async function leaveVideo(): Promise<void> {
    const inRun = run;
    if (!state.cameraOn) return;
    const done = await attempt('弱网回退纯语音', () => media.setCameraEnabled(false));
    if (!done || run !== inRun) return;
    patch({ quality: 'audio-only', cameraOn: false, degraded: true });
    notify('网络不佳,已切换到语音通话');
  }

  return {
    getState: () => state,

    onChange: listeners.add,

    async start(
      mediaType: CallMediaType,
      {
        audioOutput,
        deferCamera = false,
      }: { audioOutput?: AudioOutput; deferCamera?: boolean } = {},
    ): Promise<void> {
      run = {};
      const inRun = run;
      poorReports = 0;
      const usual = mediaType === 'video' ? 'speaker' : 'earpiece';
      patch({ ...INITIAL_DEVICES, ...pending(), audioOutput: audioOutput ?? usual });
      await openMicrophone();
      if (run !== inRun) return;
      if (!audioOutput && state.audioOutput === 'speaker') await preferHeadset();
      if (run !== inRun) return;
      await attempt('设音频出口', () => media.setSpeakerphone(state.audioOutput === 'speaker'));
      if (run === inRun && mediaType === 'video' && !deferCamera) await setCamera(true);
    },

    /**
     * Turns off microphone and camera, and resets the state of all devices for the next call. Works
     * even if they were never used.
     */
    async stop(): Promise<void> {
      run = {};
      poorReports = 0;
      const inRun = run;
      await attempt('关麦克风', () => media.setMicrophoneEnabled(false));
      await attempt('关摄像头', () => media.setCameraEnabled(false));
      if (run === inRun) patch({ ...INITIAL_DEVICES, ...pending() });
    },

    resetState(): void {
      poorReports = 0;
      patch({ ...INITIAL_DEVICES, permissionDenied: undefined });
    },

    setMic,
    toggleMic: () => setMic(!state.micOn),
    setCamera,
    toggleCamera: () => setCamera(!state.cameraOn),
    noteCameraDenied,

    /**
     * Switches from the earpiece to the loudspeaker, because nobody holds the phone to the ear
     * while filming. Headphones stay in use.
     */
    async leaveEar(): Promise<void> {
      const inRun = run;
      if (state.audioOutput === 'speaker' || (await hasHeadset())) return;
      if (run === inRun && state.cameraOn) await setAudioOutput('speaker', false);
    },

    /**
     * Switches between front and back camera. While the camera is off, this only chooses which one
     * will be used later.
     */
    async switchCamera(): Promise<void> {
      const { facing } = state;
      const next = facing === 'front' ? 'back' : 'front';
      const inRun = run;
      patch({ facing: next });
      if (!state.cameraOn) return;
      const done = await attempt('切换前后置', () => media.switchCamera(next));
      if (!done && run === inRun) patch({ facing });
    },

    toggleAudioOutput: () =>
      setAudioOutput(state.audioOutput === 'speaker' ? 'earpiece' : 'speaker'),

    /**
     * Turns the camera off after several reports of a poor connection. `quality` is "excellent",
     * "good", "poor", "lost" or "unknown".
     */
    async onQuality(quality: string): Promise<void> {
      if (quality === 'unknown') return;
      poorReports = quality === 'poor' ? poorReports + 1 : 0;
      if (poorReports < DEGRADE_AFTER_POOR) return;
      poorReports = 0;
      await leaveVideo();
    },

    stats: (): Promise<object> =>
      media.getStats().catch((error) => {
        logFailure('[device] 取通话统计失败:')(error);
        return {};
      }),

    clearPermissionDenied(): void {
      if (state.permissionDenied) patch({ permissionDenied: undefined });
    },
  };
}
