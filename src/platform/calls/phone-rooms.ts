/** The packages for calls on phones. Loading this takes a while, so only a call does it. */

import { AudioSession, registerGlobals, setupIOSAudioManagement } from '@livekit/react-native';
import { RTCFrameCryptorFactory } from '@livekit/react-native-webrtc';
import { createLocalAudioTrack, createLocalVideoTrack, Room, setLogLevel } from 'livekit-client';
import { Platform } from 'react-native';
import { leaveSoundToCall } from '@/platform/media/sound-mode';
import { createFrameEncryption, type FrameEncryption } from './frame-encryption';
import type { SfuAudioSession, SfuKeyProvider, SfuRoom } from './sfu-media.types';

export { createLocalAudioTrack, createLocalVideoTrack };

registerGlobals({ autoConfigureAudioSession: false });
// By itself the package prefers the loudspeaker, which a voice call doesn't begin with.
setupIOSAudioManagement(false);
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

/** What isn't the loudspeaker, the best first. */
const QUIET_OUTPUTS = ['bluetooth', 'headset', 'earpiece'];

export const audioSession: SfuAudioSession = {
  async start() {
    leaveSoundToCall(true);
    await AudioSession.startAudioSession();
  },
  async stop() {
    await AudioSession.stopAudioSession();
    leaveSoundToCall(false);
  },

  async selectOutput(output) {
    const isLoud = output === 'speaker';
    if (Platform.OS === 'ios') {
      await AudioSession.selectAudioOutput(isLoud ? 'force_speaker' : 'default');
      return;
    }
    const there = await AudioSession.getAudioOutputs();
    const quiet = QUIET_OUTPUTS.find((name) => there.includes(name)) ?? output;
    await AudioSession.selectAudioOutput(isLoud ? 'speaker' : quiet);
  },
};
