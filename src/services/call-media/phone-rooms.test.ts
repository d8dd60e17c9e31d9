import { beforeEach, expect, test, vi } from 'vitest';

const phone = vi.hoisted(() => ({
  system: { OS: '' },
  outputs: ['earpiece', 'speaker'],
  chosen: [] as string[],
  /**
   * Whether the iPhone's sound is in use: by an ordinary phone call, or by a room that is still
   * closing.
   */
  isBusy: false,
  /** Whether a call controls the sound, so that voice notes and ringtones must not change it. */
  isTaken: false,
  camera: { isSent: true },
}));

vi.mock('react-native', () => ({ Platform: phone.system }));

vi.mock('@/platform/media/sound-mode', () => ({
  leaveSoundToCall(reclaim: unknown) {
    phone.isTaken = reclaim !== null;
  },
  setSoundMode: async () => {},
}));

vi.mock('@livekit/react-native-webrtc', () => ({ RTCFrameCryptorFactory: {} }));

vi.mock('@livekit/react-native', () => ({
  registerGlobals: () => vi.stubGlobal('RTCPeerConnection', EventTarget),
  setupIOSAudioManagement() {},
  AudioSession: {
    configureAudio: async () => {},
    setAppleAudioConfiguration: async () => {},
    startAudioSession: refuseIfBusy,
    stopAudioSession: refuseIfBusy,
    getAudioOutputs: async () => phone.outputs,
    selectAudioOutput: async (output: string) => void phone.chosen.push(output),
  },
}));

async function refuseIfBusy(): Promise<void> {
  if (phone.isBusy) throw new Error('Error (de)activating audio session');
}

vi.mock('livekit-client', () => ({
  setLogLevel() {},
  Track: { Source: { Camera: 'camera' } },
  Room: class {
    localParticipant = {
      engine: { removeAllListeners() {}, on() {} },
      setupEngine() {},
      getTrackPublication: () => ({
        videoTrack: {
          async pauseUpstream() {
            phone.camera.isSent = false;
          },
          async resumeUpstream() {
            phone.camera.isSent = true;
          },
        },
      }),
    };
  },
}));

async function load(system: 'ios' | 'android') {
  phone.system.OS = system;
  vi.resetModules();
  return import('@/platform/calls/phone-rooms.ts');
}

beforeEach(() => {
  phone.chosen = [];
});

test('on Android a voice call leaves the way free for headphones that come later', async () => {
  const { audioSession } = await load('android');
  await audioSession.start(false);
  await audioSession.selectOutput('earpiece');
  expect(phone.chosen).toEqual([]);
  await audioSession.selectOutput('speaker');
  await audioSession.selectOutput('earpiece');
  expect(phone.chosen).toEqual(['speaker', 'earpiece']);
});

test('on iPhones only the user takes the sound out of headphones', async () => {
  const { audioSession } = await load('ios');
  await audioSession.start(false);
  await audioSession.selectOutput('speaker');
  await audioSession.selectOutput('speaker', false);
  await audioSession.selectOutput('speaker');
  expect(phone.chosen).toEqual(['default', 'default', 'force_speaker']);
});

test('an iPhone that refuses the sound, or says it is still in use, is free for the next', async () => {
  const { audioSession } = await load('ios');
  phone.isBusy = true;
  await expect(audioSession.start(false)).rejects.toThrow();
  expect(phone.isTaken).toBe(false);

  phone.isBusy = false;
  await audioSession.start(false);
  expect(phone.isTaken).toBe(true);
  phone.isBusy = true;
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await audioSession.stop();
  expect(phone.isTaken).toBe(false);
  phone.isBusy = false;
});

test('nobody sees the still picture of an iPhone whose app is away', async () => {
  const { createSfuRoom } = await load('ios');
  const { setAppState } = await import('@/platform/app-state.node.ts');
  createSfuRoom({} as never, 'ann');
  setAppState('background');
  await expect.poll(() => phone.camera.isSent).toBe(false);
  setAppState('active');
  await expect.poll(() => phone.camera.isSent).toBe(true);
});

test('a phone plays nothing that its room does not know', async () => {
  await load('android');
  const track = { enabled: true };
  const connection = new RTCPeerConnection();
  connection.dispatchEvent(Object.assign(new Event('track'), { track }));
  expect(track.enabled).toBe(false);
});
