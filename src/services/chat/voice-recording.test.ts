import { afterEach, expect, test, vi } from 'vitest';
import type { AudioStatus } from '@/platform/media/audio-player';
import { createVoiceRecording, type HeldClip } from './voice-recording';

afterEach(() => vi.useRealTimers());

interface Options {
  granted?: boolean;
  canPreviewWhilePaused?: boolean;
  held?: HeldClip;
}

function setUp({ granted = true, canPreviewWhilePaused = false, held }: Options = {}) {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const recorder = {
    record: vi.fn(),
    pause: vi.fn(),
    stop: vi.fn(async (): Promise<string | null> => 'file:///clip'),
    level: () => -30,
    uri: 'file:///unfinished',
  };
  let report: (status: AudioStatus) => void = () => {};
  const player = {
    play: vi.fn(),
    pause: vi.fn(),
    seekTo: vi.fn(async () => {}),
    release: vi.fn(),
    onStatus(listener: typeof report) {
      report = listener;
      return () => {};
    },
  };
  const ports = {
    askMicPermission: async () => ({ granted, canAskAgain: false, status: 'granted' as const }),
    prepareRecorder: vi.fn(async () => recorder),
    canPreviewWhilePaused,
    createPlayer: vi.fn((_uri: string) => player),
    removeFile: vi.fn(),
    now: Date.now,
    held,
    onSend: vi.fn(),
    onCancel: vi.fn(),
    onNoPermission: vi.fn(),
  };
  const recording = createVoiceRecording(ports);
  return { ...{ recording, recorder, player, ports }, report: (s: AudioStatus) => report(s) };
}

test.each([
  { ms: 900, sent: null },
  { ms: 1000, sent: 1000 },
  { ms: 59_900, sent: 59_000 },
])('a clip of $ms ms, sent twice, is reported once', async ({ ms, sent }) => {
  const { recording, recorder, ports } = setUp();
  await recording.start();
  await vi.advanceTimersByTimeAsync(ms);
  await Promise.all([recording.send(), recording.send(), recording.discard()]);
  expect(recorder.stop).toHaveBeenCalledTimes(1);
  expect(ports.onSend.mock.calls).toEqual(sent ? [['file:///clip', sent]] : []);
  expect(ports.onCancel.mock.calls).toEqual(sent ? [] : [[undefined]]);
  expect(ports.removeFile.mock.calls).toEqual(sent ? [] : [['file:///clip']]);
});

test.each([
  ['is not ready', 500, 0],
  ['started late', 500, 700],
])(
  'sending when the recorder %s tells the user that the note is too short',
  async (_case, wait, recorded) => {
    const { recording, recorder, ports } = setUp();
    let prepared = (_recorder: typeof recorder) => {};
    ports.prepareRecorder.mockReturnValue(
      new Promise((resolve) => {
        prepared = resolve;
      }),
    );
    void recording.start();
    await vi.advanceTimersByTimeAsync(wait);
    if (recorded > 0) prepared(recorder);
    await vi.advanceTimersByTimeAsync(recorded);
    await recording.send();
    expect(ports.onCancel.mock.calls).toEqual([['tooShort']]);
  },
);

test('after a minute a clip goes out by itself', async () => {
  const { recording, ports } = setUp();
  await recording.start();
  await vi.advanceTimersByTimeAsync(70_000);
  expect(ports.onSend.mock.calls).toEqual([['file:///clip', 60_000]]);
  expect(recording.state.get().seconds).toBe(60);
});

test('pauses do not count', async () => {
  const { recording, ports } = setUp();
  await recording.start();
  for (const ms of [5400, 2500]) {
    await vi.advanceTimersByTimeAsync(ms);
    recording.togglePause();
    const { levels } = recording.state.get();
    await vi.advanceTimersByTimeAsync(30_000);
    expect(recording.state.get()).toMatchObject({ phase: 'paused', levels });
    if (ms === 5400) recording.togglePause();
  }
  expect(recording.state.get().seconds).toBe(7);
  await recording.send();
  expect(ports.onSend).toHaveBeenCalledWith('file:///clip', 7000);
});

test('what a phone stops while the app is away stays paused, and does not go out', async () => {
  const { recording, recorder, ports } = setUp();
  await recording.start();
  await vi.advanceTimersByTimeAsync(5000);
  recording.follow('background');
  await vi.advanceTimersByTimeAsync(100_000);
  recorder.pause.mockClear();
  recording.follow('active');
  expect(recorder.pause).toHaveBeenCalledOnce();
  await recording.send();
  expect(ports.onSend.mock.calls).toEqual([['file:///clip', 5000]]);
});

test('whoever has gone elsewhere before the microphone is ready begins when they come back', async () => {
  const { recording, recorder, ports } = setUp();
  const starting = recording.start();
  recording.follow('background');
  await starting;
  await vi.advanceTimersByTimeAsync(70_000);
  expect(recorder.record).not.toHaveBeenCalled();
  recording.togglePause();
  await vi.advanceTimersByTimeAsync(2000);
  await recording.send();
  expect(ports.onSend.mock.calls).toEqual([['file:///clip', 2000]]);
});

test('a call takes the microphone, but not what was said', async () => {
  const { recording, recorder, player, ports } = setUp();
  await recording.start();
  await vi.advanceTimersByTimeAsync(2000);
  await recording.interrupt();
  expect(recorder.stop).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(100_000);
  await recording.togglePreview();
  expect(player.play).toHaveBeenCalledOnce();
  expect(ports.removeFile).not.toHaveBeenCalled();
  await recording.send();
  expect(ports.onSend.mock.calls).toEqual([['file:///clip', 2000]]);

  const hardlyBegun = setUp();
  await hardlyBegun.recording.start();
  await hardlyBegun.recording.interrupt();
  expect(hardlyBegun.ports.onCancel).toHaveBeenCalledExactlyOnceWith(undefined);
});

test('what was said before the app was locked can be heard and sent after it', async () => {
  const before = setUp();
  await before.recording.start();
  await vi.advanceTimersByTimeAsync(2000);
  const held = before.recording.hold();
  await before.recording.leave();
  expect(before.recorder.stop).toHaveBeenCalledOnce();
  expect(before.ports.removeFile).not.toHaveBeenCalled();

  const { recording, player, ports } = setUp({ held });
  await recording.start();
  expect(ports.prepareRecorder).not.toHaveBeenCalled();
  await recording.togglePreview();
  expect(player.play).toHaveBeenCalledOnce();
  await recording.send();
  expect(ports.onSend.mock.calls).toEqual([['file:///clip', 2000]]);

  const hardlyBegun = setUp();
  await hardlyBegun.recording.start();
  expect(hardlyBegun.recording.hold()).toBeUndefined();
  expect(hardlyBegun.recorder.stop).toHaveBeenCalledOnce();
});

test('listening ends the recording only where its file cannot be played before', async () => {
  for (const canPreviewWhilePaused of [true, false]) {
    const { recording, recorder, player, ports, report } = setUp({ canPreviewWhilePaused });
    await recording.start();
    await vi.advanceTimersByTimeAsync(2000);
    recording.togglePause();
    await Promise.all([recording.togglePreview(), recording.togglePreview()]);
    expect(ports.createPlayer).toHaveBeenCalledTimes(1);
    const uri = canPreviewWhilePaused ? recorder.uri : 'file:///clip';
    expect(ports.createPlayer).toHaveBeenCalledWith(uri);

    if (!recording.state.get().isPlaying) await recording.togglePreview();
    report({ currentTime: 2, state: 'finished' });
    expect(recording.state.get().isPlaying).toBe(false);

    recording.togglePause();
    expect(recording.state.get().phase).toBe(canPreviewWhilePaused ? 'recording' : 'paused');
    await recording.send();
    expect(player.release).toHaveBeenCalledTimes(1);
    expect(ports.onSend).toHaveBeenCalledWith('file:///clip', 2000);
  }
});

test('whoever leaves takes the microphone along, whenever it is', async () => {
  const early = setUp();
  const starting = early.recording.start();
  await early.recording.leave();
  await starting;
  expect(early.ports.prepareRecorder).not.toHaveBeenCalled();

  const meanwhile = setUp();
  let prepared = (_recorder: typeof meanwhile.recorder) => {};
  meanwhile.ports.prepareRecorder.mockReturnValue(
    new Promise((resolve) => {
      prepared = resolve;
    }),
  );
  const preparing = meanwhile.recording.start();
  await vi.advanceTimersByTimeAsync(0);
  await meanwhile.recording.leave();
  prepared(meanwhile.recorder);
  await preparing;
  expect(meanwhile.recorder.record).not.toHaveBeenCalled();

  const late = setUp();
  await late.recording.start();
  await vi.advanceTimersByTimeAsync(2000);
  await late.recording.leave();
  expect(late.ports.removeFile).toHaveBeenCalledWith('file:///clip');
  for (const { recorder, ports } of [meanwhile, late]) {
    expect(recorder.stop).toHaveBeenCalledTimes(1);
    expect(ports.onSend).not.toHaveBeenCalled();
    expect(ports.onCancel).not.toHaveBeenCalled();
  }
});

test('what cannot start or stop ends the panel, and is told', async () => {
  const refused = setUp({ granted: false });
  await refused.recording.start();
  expect(refused.ports.onNoPermission).toHaveBeenCalledTimes(1);
  expect(refused.ports.onCancel).not.toHaveBeenCalled();

  const broken = setUp();
  broken.ports.prepareRecorder.mockRejectedValue(new Error('in use'));
  await broken.recording.start();
  expect(broken.ports.onCancel).toHaveBeenCalledExactlyOnceWith('failed');

  const stuck = setUp();
  await stuck.recording.start();
  await vi.advanceTimersByTimeAsync(3000);
  stuck.recorder.stop.mockRejectedValue(new Error('gone'));
  await stuck.recording.send();
  expect(stuck.ports.onCancel).toHaveBeenCalledExactlyOnceWith('failed');
});
