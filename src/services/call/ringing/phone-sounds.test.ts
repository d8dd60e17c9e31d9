import type { Notification } from 'react-native-notify-kit';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const phone = vi.hoisted(() => ({
  system: { OS: '' },
  playing: new Set<object>(),
  /** Tells the app whether its newest player plays. */
  report: (_: { playing: boolean }) => {},
  /** Why the screen stays on. */
  awake: new Set<string>(),
  holdsSound: false,
  beginTask: (): Promise<void> => Promise.reject(),
  service: 'off' as 'off' | 'refused' | 'on',
  /** Which kind of sound Android's audio mode is set for. */
  sound: 'media' as 'media' | 'ringtone' | 'call',
  /** Whether Android refuses the app's sounds, because it is in the background. */
  isMuted: false,
  /** The channels with a sound, and the notifications that play theirs until they are removed. */
  ...{ loudChannels: new Set<string>(), ringing: new Set<string>() },
}));

vi.mock('react-native', () => ({
  Platform: phone.system,
  Vibration: { vibrate() {}, cancel() {} },
}));

/** A stand-in for the phone's sound module. It throws in the same cases as the real one. */
vi.mock('expo-audio', () => ({
  async setAudioModeAsync(mode: { playsInSilentMode: boolean; shouldPlayInBackground?: boolean }) {
    const isRefused = !mode.playsInSilentMode && mode.shouldPlayInBackground;
    if (phone.system.OS === 'ios' && isRefused) throw new Error('InvalidAudioMode');
  },
  async setIsAudioActiveAsync(isActive: boolean) {
    phone.holdsSound = isActive;
  },
  createAudioPlayer: () => ({
    addListener(_: string, listener: typeof phone.report) {
      phone.report = listener;
    },
    play() {
      phone.holdsSound = true;
      phone.playing.add(this);
    },
    pause() {},
    remove() {},
    release() {
      phone.playing.delete(this);
    },
  }),
}));

vi.mock('expo-keep-awake', () => ({
  activateKeepAwakeAsync: async (tag: string) => void phone.awake.add(tag),
  deactivateKeepAwake: async (tag: string) => void phone.awake.delete(tag),
}));

/**
 * A stand-in for the phone's ringtone module. `stopRingtone` returns before the audio mode is
 * restored.
 */
vi.mock('react-native-incall-manager', () => {
  let before: typeof phone.sound | undefined;
  return {
    default: {
      startRingtone() {
        if (phone.isMuted) return;
        before = phone.sound;
        phone.sound = 'ringtone';
      },
      stopRingtone() {
        setImmediate(() => {
          phone.sound = before ?? phone.sound;
          before = undefined;
        });
      },
      async requestAudioFocus() {
        phone.holdsSound = !phone.isMuted;
        return `AUDIOFOCUS_REQUEST_${phone.isMuted ? 'FAILED' : 'GRANTED'}`;
      },
      async abandonAudioFocus() {
        phone.holdsSound = false;
        await new Promise(setImmediate);
      },
    },
  };
});

vi.mock('@livekit/react-native', () => ({
  AudioSession: {
    configureAudio: async () => {},
    /** Changes the phone's audio mode before it returns, unlike `stopRingtone` above. */
    async startAudioSession() {
      phone.sound = 'call';
    },
  },
  registerGlobals: () => vi.stubGlobal('RTCPeerConnection', EventTarget),
  setupIOSAudioManagement() {},
}));
vi.mock('@livekit/react-native-webrtc', () => ({}));

vi.mock('react-native-notify-kit', () => ({
  default: {
    async createChannel({ id, sound }: { id: string; sound?: string }) {
      if (sound) phone.loudChannels.add(id);
    },
    async displayNotification({ id, android }: Notification & { id: string }) {
      if (!android?.asForegroundService) {
        if (android?.loopSound && phone.loudChannels.has(`${android.channelId}`))
          phone.ringing.add(id);
        return;
      }
      if (phone.service === 'refused') throw new Error('ForegroundServiceStartNotAllowed');
      phone.service = 'on';
    },
    cancelDisplayedNotification: async (id: string) => void phone.ringing.delete(id),
    async stopForegroundService() {
      if (phone.service !== 'on') throw new Error('the app has ended');
      phone.service = 'off';
    },
    registerForegroundService(task: typeof phone.beginTask) {
      phone.beginTask = task;
    },
  },
  ...{ AndroidCategory: {}, AndroidForegroundServiceType: {}, AndroidImportance: {} },
}));

/** Node would otherwise load its own variant of this file instead of the phones' one. */
vi.mock('@/platform/calls/call-native', () => import('@/platform/calls/call-native.ts'));

async function load(system: 'ios' | 'android', version = 35) {
  Object.assign(phone.system, { OS: system, Version: version });
  vi.resetModules();
  return import('@/platform/calls/call-native.ts');
}

const CALL = { title: 'Call', text: 'Ann', channel: 'Calls', uses: 'loudspeaker' } as const;
const ALOUD = { sound: true, vibrate: true, title: 'Call' };

// The app gives back an iPhone's sound after a while. That must not happen during the next test.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

test('an iPhone rings until it is told to stop', async () => {
  const { ringtone } = await load('ios');
  await ringtone.start(ALOUD);
  expect(phone.playing.size).toBe(1);
  await ringtone.stop();
  expect(phone.playing.size).toBe(0);
});

test('Android rings like a phone, and leaves the sound to the call that is answered', async () => {
  const { ringtone } = await load('android');
  const { audioSession } = await import('@/platform/calls/phone-rooms.ts');
  await ringtone.start(ALOUD);
  expect([phone.sound, phone.playing.size]).toEqual(['ringtone', 0]);
  await ringtone.stop();
  expect(phone.sound).toBe('media');

  await ringtone.start(ALOUD);
  void ringtone.stop();
  await audioSession.start(false);
  await new Promise(setImmediate);
  expect(phone.sound).toBe('call');
});

test.each([
  ['15, also with a service', 35, true],
  ['16 without one', 36, false],
])('a call is heard once if it is muted by Android %s', async (_, version, isServed) => {
  const { ringtone, callService } = await load('android', version);
  const { setAppState } = await import('@/platform/app-state.node.ts');
  const heard = () => [...(phone.sound === 'ringtone' ? ['app'] : []), ...phone.ringing];
  setAppState('background');
  if (isServed) await callService?.start(CALL);
  phone.isMuted = true;
  await ringtone.start({ ...ALOUD, sound: false });
  void ringtone.stop();
  void ringtone.start(ALOUD);
  void ringtone.stop();
  void ringtone.start(ALOUD);
  await vi.waitFor(() => expect(heard()).toEqual(['ringing-call']));
  setAppState('active');
  await ringtone.stop();
  expect(heard()).toEqual([]);

  // For a few seconds after the user has left the app, it may still ring.
  setAppState('background');
  phone.isMuted = false;
  await ringtone.start(ALOUD);
  await new Promise(setImmediate);
  expect(heard()).toEqual(['app']);
  await ringtone.stop();
  expect([heard(), phone.holdsSound]).toEqual([[], false]);
  await callService?.stop();
});

test('a call that outlives the app falls silent when it is declined', async () => {
  const { ringtone } = await load('android');
  const { setAppState } = await import('@/platform/app-state.node.ts');
  setAppState('background');
  phone.isMuted = true;
  await ringtone.start(ALOUD);
  await vi.waitFor(() => expect(phone.ringing.size).toBe(1));
  const restarted = await load('android');
  await restarted.ringtone.stop();
  expect(phone.ringing.size).toBe(0);
  phone.isMuted = false;
});

test.each([
  ['in front', 35, 'active', false],
  ['behind others with a service', 36, 'background', true],
  ['behind others before Android 15', 34, 'background', false],
] as const)('a silent phone lets music play on: app %s', async (_, version, state, isServed) => {
  const { ringtone, callService } = await load('android', version);
  const { setAppState } = await import('@/platform/app-state.node.ts');
  setAppState(state);
  if (isServed) await callService?.start(CALL);
  await ringtone.start(ALOUD);
  await new Promise(setImmediate);
  expect(phone.holdsSound).toBe(false);
  await ringtone.stop();
  await callService?.stop();
});

test.each(['ios', 'android'] as const)('%s lets a caller hear that it rings', async (system) => {
  const { ringback } = await load(system);
  await ringback.start(false);
  expect(phone.playing.size).toBe(1);
  await ringback.stop();
  expect(phone.playing.size).toBe(0);
});

test('an iPhone gives back the sound when nobody has answered', async () => {
  const { ringtone, ringback } = await load('ios');
  await ringback.start(false);
  await ringtone.start({ ...ALOUD, vibrate: false });
  await ringtone.stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.holdsSound).toBe(true);
  await ringback.stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.holdsSound).toBe(false);
});

test('an iPhone gives back the sound after a call whose room still held it at the end', async () => {
  await load('ios');
  const { leaveSoundToCall } = await import('@/platform/media/sound-mode');
  phone.holdsSound = true;
  leaveSoundToCall(async () => {});
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.holdsSound).toBe(true);
  leaveSoundToCall(null);
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.holdsSound).toBe(false);
});

test('a video on an iPhone outlasts the voice note that ends below it', async () => {
  await load('ios');
  const { createAudioPlayer } = await import('@/platform/media/audio-player.ts');
  const { openVideo } = await import('@/platform/media/sound-mode');
  const note = createAudioPlayer('file:///note.m4a');
  note.play();
  await vi.advanceTimersByTimeAsync(0);
  const closeVideo = openVideo();
  note.pause();
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.holdsSound).toBe(true);
  closeVideo();
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.holdsSound).toBe(false);
});

test('the screen stays on until the last voice note stops', async () => {
  await load('android');
  const { createAudioPlayer } = await import('@/platform/media/audio-player.ts');
  const play = (uri: string) => {
    const note = createAudioPlayer(uri);
    const { report } = phone;
    note.play();
    report({ playing: true });
    return { ...note, report };
  };
  const [first, second] = [play('file:///1.m4a'), play('file:///2.m4a')];
  first.pause();
  expect(phone.awake.size).toBe(1);
  // The phone pauses the sound by itself, for example when its headphones are unplugged.
  second.report({ playing: false });
  expect(phone.awake.size).toBe(0);
  second.report({ playing: true });
  expect(phone.awake.size).toBe(1);
  second.release();
  second.report({ playing: true });
  expect(phone.awake.size).toBe(0);
});

test('Android may put the app to sleep after a call', async () => {
  const { callService } = await load('android');
  await callService?.start(CALL);
  const task = phone.beginTask();
  await callService?.stop();
  await task;
  // Android began the foreground task so late that the call is already over.
  await phone.beginTask();
});

test('a call that Android lets start no service ends without one', async () => {
  const { callService } = await load('android');
  phone.service = 'refused';
  await expect(callService?.start(CALL)).rejects.toThrow('NotAllowed');
  await callService?.stop();

  phone.service = 'off';
  await callService?.start(CALL);
  await callService?.stop();
  expect(phone.service).toBe('off');
});
