/** The packages for calls on phones. Loading this takes a while, so only a call does it. */

import { AudioSession, registerGlobals, setupIOSAudioManagement } from '@livekit/react-native';
import { RTCFrameCryptorFactory } from '@livekit/react-native-webrtc';
import {
  createLocalAudioTrack,
  createLocalVideoTrack,
  Room,
  setLogLevel,
  Track,
} from 'livekit-client';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { leaveSoundToCall, setSoundMode } from '@/platform/media/sound-mode';
import { ringtone } from './call-native';
import { createFrameEncryption, type FrameEncryption } from './frame-encryption';
import type { SfuAudioSession, SfuKeyProvider, SfuRoom } from './sfu-media.types';

export { createLocalAudioTrack, createLocalVideoTrack };

registerGlobals({ autoConfigureAudioSession: false });
// By itself the package prefers the loudspeaker, which a voice call doesn't begin with.
setupIOSAudioManagement(false);
// As in browsers.
setLogLevel('error');

export const createKeyProvider = (options: { failureTolerance: number }): FrameEncryption =>
  createFrameEncryption(RTCFrameCryptorFactory, options);

/** The newest. There is one at a time. */
let room: Room | undefined;

export function createSfuRoom(keys: SfuKeyProvider): SfuRoom {
  room = new Room({
    adaptiveStream: { pixelDensity: 'screen' },
    dynacast: true,
    e2ee: { e2eeManager: (keys as FrameEncryption).manager },
  });
  // The package trusts only browsers that it knows to encrypt a camera in several sizes. Others would
  // send everybody the full one, without a limit. It asks for nothing else by this.
  Object.defineProperty(room, 'hasE2EESetup', { value: false });
  // It publishes only tracks of the package's own making, and this file makes no others.
  return room as Room & SfuRoom;
}

/** An iPhone's camera rests while its app is away: the others would go on seeing its last picture. */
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

/** The best first. */
const HEADSETS = ['bluetooth', 'headset'] as const;

/** None on iPhones, which tell nobody. */
async function findHeadset(): Promise<string | undefined> {
  const outputs = await AudioSession.getAudioOutputs();
  return HEADSETS.find((name) => outputs.includes(name));
}

/** Whether the loudspeaker plays as long as the user wears no headphones. */
let prefersSpeaker = false;
/** What a call chooses when it begins leaves the sound in the headphones. Only the user moves it. */
let isUsersChoice = false;

/** An iPhone goes by it whenever the microphone comes or goes, Android from the next session on. */
async function preferSpeaker(isLoud: boolean): Promise<void> {
  prefersSpeaker = isLoud;
  setupIOSAudioManagement(isLoud);
  await AudioSession.configureAudio({
    android: {
      preferredOutputList: isLoud
        ? [...HEADSETS, 'speaker', 'earpiece']
        : [...HEADSETS, 'earpiece', 'speaker'],
      // Other apps' music goes on after the call.
      audioTypeOptions: { audioFocusMode: 'gainTransient' },
    },
  });
}

/** As the package has it while the microphone is on. */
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

/** Android later returns to what the call finds, which mustn't be the earpiece of the ringback. */
const leaveEarpiece = (): Promise<unknown> =>
  setSoundMode({
    playsInSilentMode: true,
    shouldPlayInBackground: true,
    interruptionMode: 'mixWithOthers',
  }).catch(logFailure('[call] 通话前复位音频模式失败:'));

export const audioSession: SfuAudioSession = {
  async start(isLoud) {
    if (Platform.OS === 'android') {
      // Once it ends, the phone's sound is as before it rang, and the call's would be gone.
      await ringtone.stop();
      await leaveEarpiece();
    }
    await preferSpeaker(isLoud);
    isUsersChoice = isLoud;
    leaveSoundToCall(reclaimSound);
    await AudioSession.startAudioSession().catch((error) => {
      // An iPhone refuses during a phone call. Nobody stops what never started.
      leaveSoundToCall(null);
      throw error;
    });
  },
  async stop() {
    // While the room still closes, an iPhone complains, but ends the session all the same.
    await AudioSession.stopAudioSession().catch(logFailure('[livekit] 结束音频会话:'));
    leaveSoundToCall(null);
  },

  async selectOutput(output, byUser = isUsersChoice) {
    isUsersChoice = true;
    const isLoud = output === 'speaker';
    if (Platform.OS === 'ios') {
      await preferSpeaker(isLoud);
      // Only who may record can choose.
      await reclaimSound().catch(logFailure('[call] 调整通话音频失败:'));
      await AudioSession.selectAudioOutput(isLoud && byUser ? 'force_speaker' : 'default');
      return;
    }
    // The session begins so by itself. Chosen by hand, it would keep out headphones that come later.
    if (!isLoud && !byUser) return;
    await AudioSession.selectAudioOutput((!isLoud && (await findHeadset())) || output);
  },

  hasHeadset: async () => (await findHeadset()) !== undefined,
};
