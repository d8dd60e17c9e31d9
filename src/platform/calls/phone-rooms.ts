/**
 * The packages for calls on phones. They take a while to load, so they are loaded with the first
 * call.
 */

import { AudioSession, registerGlobals, setupIOSAudioManagement } from '@livekit/react-native';
import {
  type MediaStreamTrack as PhoneTrack,
  RTCFrameCryptorFactory,
} from '@livekit/react-native-webrtc';
import {
  createLocalAudioTrack,
  type LocalVideoTrack,
  createLocalVideoTrack as openCamera,
  Room,
  setLogLevel,
  Track,
} from 'livekit-client';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { leaveSoundToCall, setSoundMode } from '@/platform/media/sound-mode';
import { ringtone } from './call-native';
import { distrustServer } from './distrust-server';
import { createFrameEncryption, type FrameEncryption } from './frame-encryption';
import { returnQuickly } from './quick-return';
import { createReconnectPolicy } from './reconnect-policy';
import type { CameraOptions, SfuAudioSession, SfuKeyProvider, SfuRoom } from './sfu-media.types';

export { createLocalAudioTrack };

registerGlobals({ autoConfigureAudioSession: false });
globalThis.RTCPeerConnection = silentAtFirst(globalThis.RTCPeerConnection);
// By default the package for calls prefers the loudspeaker. A voice call has to begin with the
// earpiece.
setupIOSAudioManagement(false);
// By default the package for calls logs a warning for each call that simply ends while it connects.
setLogLevel('error');

export const createKeyProvider = (): FrameEncryption =>
  createFrameEncryption(RTCFrameCryptorFactory);

/**
 * Starts the camera. The packages for calls never free one: on Android, each start and each turn
 * between front and back would leave a thread and graphics memory behind until the app ends.
 */
export async function createLocalVideoTrack(options?: CameraOptions): Promise<LocalVideoTrack> {
  const camera = await openCamera(options);
  let used = camera.mediaStreamTrack;
  const free = () => (used as unknown as PhoneTrack).release();
  camera.on('restarted', () => {
    free();
    used = camera.mediaStreamTrack;
  });
  // A muted camera isn't freed, because it is published again after a lost connection.
  const stop = camera.stop.bind(camera);
  camera.stop = () => {
    stop();
    free();
  };
  return camera;
}

/** The room of the newest call, for `followApp`, which pauses its camera in the background. */
let room: Room | undefined;

export function createSfuRoom(keys: SfuKeyProvider, ticketName: string): SfuRoom {
  room = new Room({
    adaptiveStream: { pixelDensity: 'screen' },
    dynacast: true,
    reconnectPolicy: createReconnectPolicy(),
    e2ee: { e2eeManager: (keys as FrameEncryption).manager },
  });
  // Makes the package for calls send the camera's encrypted video in several sizes. By default it
  // does so only in browsers that it knows, and on phones everybody would get the full size.
  // Nothing else that the app uses depends on this property.
  Object.defineProperty(room, 'hasE2EESetup', { value: false });
  distrustServer(room, ticketName);
  returnQuickly(room);
  // `SfuRoom` also accepts tracks that don't come from the package for calls. Phones have no such
  // tracks, so the cast is safe.
  return room as Room & SfuRoom;
}

/**
 * Pauses an iPhone's camera while the app is in the background, where the system stops it.
 * Otherwise the other participants would keep seeing its last picture.
 */
async function followApp(state: typeof appState.current): Promise<void> {
  const camera = room?.localParticipant.getTrackPublication(Track.Source.Camera)?.videoTrack;
  if (state === 'background') await camera?.pauseUpstream();
  if (state === 'active') await camera?.resumeUpstream();
}

if (Platform.OS === 'ios') {
  appState.subscribe((state) => {
    followApp(state).catch(logFailure('[livekit] 画面随应用前后台切换失败:'));
  });
}

/**
 * Phones play whatever they receive, even sound of which the room knows nothing, because the server
 * hasn't said who sends it. So all of it begins disabled. The room enables those tracks that it
 * knows, just before their decryption is set up.
 */
function silentAtFirst(Connection: typeof RTCPeerConnection): typeof RTCPeerConnection {
  return class extends Connection {
    constructor(options?: RTCConfiguration) {
      super(options);
      this.addEventListener('track', ({ track }) => {
        track.enabled = false;
      });
    }
  };
}

/** Headphones, in the order in which they are preferred. */
const HEADSETS = ['bluetooth', 'headset'] as const;

/** Always `undefined` on iPhones, which don't list their outputs. */
async function findHeadset(): Promise<string | undefined> {
  const outputs = await AudioSession.getAudioOutputs();
  return HEADSETS.find((name) => outputs.includes(name));
}

/** Whether the loudspeaker plays if no headphones are connected. */
let prefersSpeaker = false;
/**
 * Whether the next choice of the output counts as the user's. The first one is usually made by the
 * call itself, and must not take the sound away from headphones.
 */
let isUsersChoice = false;

/**
 * Chooses whether the loudspeaker or the earpiece plays if no headphones are connected. An iPhone
 * applies this each time the microphone starts or stops, Android only at the next start of the
 * audio session.
 */
async function preferSpeaker(isLoud: boolean): Promise<void> {
  prefersSpeaker = isLoud;
  setupIOSAudioManagement(isLoud);
  await AudioSession.configureAudio({
    android: {
      preferredOutputList: isLoud
        ? [...HEADSETS, 'speaker', 'earpiece']
        : [...HEADSETS, 'earpiece', 'speaker'],
      // Lets other apps' music continue after the call.
      audioTypeOptions: { audioFocusMode: 'gainTransient' },
    },
  });
}

/**
 * Restores the audio settings that an iPhone needs for a call. Another sound or video in the app
 * may have changed them.
 */
async function reclaimSound(): Promise<void> {
  if (Platform.OS !== 'ios') return;
  const options = [
    'mixWithOthers',
    'allowBluetooth',
    'allowBluetoothA2DP',
    'allowAirPlay',
  ] as const;
  await AudioSession.setAppleAudioConfiguration({
    audioCategory: 'playAndRecord',
    audioCategoryOptions: prefersSpeaker ? [...options, 'defaultToSpeaker'] : [...options],
    audioMode: prefersSpeaker ? 'videoChat' : 'voiceChat',
  });
}

/**
 * Switches from the earpiece, where the ringback tone may have played, to the usual output.
 * Otherwise Android would return to the earpiece after the call.
 */
const leaveEarpiece = (): Promise<unknown> =>
  setSoundMode({
    playsInSilentMode: true,
    shouldPlayInBackground: true,
    interruptionMode: 'mixWithOthers',
  }).catch(logFailure('[call] 通话前复位音频模式失败:'));

export const audioSession: SfuAudioSession = {
  async start(isLoud) {
    if (Platform.OS === 'android') {
      // When the ringtone ends, it restores the phone's sound from before the ringing. If that
      // happened after the call's sound was set up, the call would be silent.
      await ringtone.stop();
      await leaveEarpiece();
    }
    await preferSpeaker(isLoud);
    isUsersChoice = isLoud;
    leaveSoundToCall(reclaimSound);
    await AudioSession.startAudioSession().catch((error) => {
      // An iPhone refuses an audio session during an ordinary phone call. `stop` isn't called for a
      // session that never started, so the sound is released here.
      leaveSoundToCall(null);
      throw error;
    });
  },
  async stop() {
    // If the room is still closing, an iPhone reports an error, but ends the session all the same.
    await AudioSession.stopAudioSession().catch(logFailure('[livekit] 结束音频会话:'));
    leaveSoundToCall(null);
  },

  async selectOutput(output, byUser = isUsersChoice) {
    isUsersChoice = true;
    const isLoud = output === 'speaker';
    if (Platform.OS === 'ios') {
      await preferSpeaker(isLoud);
      // Sets the audio category that allows recording. Only then does an iPhone let the app choose
      // between earpiece and loudspeaker.
      await reclaimSound().catch(logFailure('[call] 调整通话音频失败:'));
      await AudioSession.selectAudioOutput(isLoud && byUser ? 'force_speaker' : 'default');
      return;
    }
    // A call begins with the earpiece or headphones anyway. An explicit choice would ignore
    // headphones that are connected later.
    if (!isLoud && !byUser) return;
    await AudioSession.selectAudioOutput((!isLoud && (await findHeadset())) || output);
  },

  hasHeadset: async () => (await findHeadset()) !== undefined,
};
