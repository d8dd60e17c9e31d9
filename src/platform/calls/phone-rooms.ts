/** The packages for calls on phones. Loading this takes a while, so only a call does it. */

import { AudioSession, registerGlobals, setupIOSAudioManagement } from '@livekit/react-native';
import { RTCFrameCryptorFactory } from '@livekit/react-native-webrtc';
import { createLocalAudioTrack, createLocalVideoTrack, Room, setLogLevel } from 'livekit-client';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';
import { leaveSoundToCall, setSoundMode } from '@/platform/media/sound-mode';
import { chosenAudioOutput } from './audio-output';
import { createFrameEncryption, type FrameEncryption } from './frame-encryption';
import type { SfuAudioSession, SfuKeyProvider, SfuRoom } from './sfu-media.types';

export { createLocalAudioTrack, createLocalVideoTrack };

registerGlobals({ autoConfigureAudioSession: false });
// By itself the package prefers the loudspeaker, which a voice call doesn't begin with.
setupIOSAudioManagement(false);
void AudioSession.configureAudio({
  android: {
    preferredOutputList: ['bluetooth', 'headset', 'earpiece', 'speaker'],
    audioTypeOptions: {},
  },
});
setLogLevel('warn');

export const createKeyProvider = (options: { failureTolerance: number }): FrameEncryption =>
  createFrameEncryption(RTCFrameCryptorFactory, options);

export function createSfuRoom(keys: SfuKeyProvider): SfuRoom {
  const room = new Room({
    adaptiveStream: { pixelDensity: 'screen' },
    dynacast: true,
    e2ee: { e2eeManager: (keys as FrameEncryption).manager },
  });
  // It publishes only tracks of the package's own making, and this file makes no others.
  return room as Room & SfuRoom;
}

/** The best first. */
const HEADSETS = ['bluetooth', 'headset'];

/** None on iPhones, which tell nobody. */
async function findHeadset(): Promise<string | undefined> {
  const outputs = await AudioSession.getAudioOutputs();
  return HEADSETS.find((name) => outputs.includes(name));
}

/** As the package has it in a call that doesn't begin with the loudspeaker. */
async function reclaimSound(): Promise<void> {
  if (Platform.OS !== 'ios') return;
  await AudioSession.setAppleAudioConfiguration({
    audioCategory: 'playAndRecord',
    audioCategoryOptions: ['mixWithOthers', 'allowBluetooth', 'allowBluetoothA2DP', 'allowAirPlay'],
    audioMode: 'voiceChat',
  });
  const output = chosenAudioOutput();
  if (output !== 'unknown') await audioSession.selectOutput(output);
}

/** Android later returns to what the call finds, which mustn't be the earpiece of the ringback. */
const leaveEarpiece = (): Promise<unknown> =>
  setSoundMode({
    playsInSilentMode: true,
    shouldPlayInBackground: true,
    interruptionMode: 'mixWithOthers',
  }).catch(logFailure('[call] 通话前复位音频模式失败:'));

export const audioSession: SfuAudioSession = {
  async start() {
    if (Platform.OS === 'android') await leaveEarpiece();
    leaveSoundToCall(reclaimSound);
    await AudioSession.startAudioSession();
  },
  async stop() {
    await AudioSession.stopAudioSession().finally(() => leaveSoundToCall(null));
  },

  async selectOutput(output) {
    const isLoud = output === 'speaker';
    if (Platform.OS === 'ios') {
      await AudioSession.selectAudioOutput(isLoud ? 'force_speaker' : 'default');
      return;
    }
    await AudioSession.selectAudioOutput((!isLoud && (await findHeadset())) || output);
  },

  hasHeadset: async () => (await findHeadset()) !== undefined,
};
