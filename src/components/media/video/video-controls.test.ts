import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppState } from '@/platform/app-state';
import { playVideoPlayer } from './player-fixture';
import { createVideoControls } from './video-controls';

const app = vi.hoisted(() => ({ listeners: new Set<(state: AppState) => void>() }));
vi.mock('@/platform/app-state', () => ({
  appState: {
    current: 'active',
    subscribe(listener: (state: AppState) => void) {
      app.listeners.add(listener);
      return () => app.listeners.delete(listener);
    },
  },
}));
const comeTo = (state: AppState) => {
  for (const listener of app.listeners) listener(state);
};

beforeEach(() => {
  vi.useFakeTimers();
  app.listeners.clear();
});
afterEach(() => void vi.useRealTimers());

const PLAYING = { enabled: true, autoPlay: true, ready: true };

function setUp(duration?: number) {
  const { player, tell } = playVideoPlayer(duration);
  const controls = createVideoControls(player);
  const end = controls.follow();
  controls.adapt({ ...PLAYING, ready: false });
  expect(player.playing).toBe(false);
  controls.adapt(PLAYING);
  return { ...controls, player, tell, end, now: controls.state.get };
}

test('a video begins once its first picture is there, and its controls hide again', () => {
  const { player, now, toggleControls, beginInteraction, endInteraction } = setUp();
  expect(player.playing).toBe(true);
  expect(now().visible).toBe(false);

  toggleControls();
  vi.advanceTimersByTime(2000);
  beginInteraction('touch');
  vi.advanceTimersByTime(5000);
  expect(now().visible).toBe(true);
  endInteraction('touch');
  vi.advanceTimersByTime(2900);
  expect(now().visible).toBe(true);
  vi.advanceTimersByTime(100);
  expect(now().visible).toBe(false);
});

test('the controls of a paused video stay', () => {
  const { player, now, togglePlayback } = setUp();
  togglePlayback();
  vi.advanceTimersByTime(10_000);
  expect(player.playing).toBe(false);
  expect(now()).toMatchObject({ visible: true, playing: false });
});

test('dragging leads elsewhere, and then the video goes on', () => {
  const { player, tell, now, togglePlayback, beginScrub, seek, finishScrub } = setUp();
  togglePlayback();
  beginScrub();
  seek(99);
  tell('time', 3);
  expect(now()).toMatchObject({ position: 60, scrubbing: true });
  seek(20);
  togglePlayback();
  expect(player.playing).toBe(false);
  finishScrub(true);
  expect(player).toMatchObject({ playing: true, currentTime: 20 });

  beginScrub();
  finishScrub(false);
  expect(player.playing).toBe(false);

  beginScrub();
  seek(99);
  finishScrub(true);
  expect(player.playing).toBe(false);
  togglePlayback();
  expect(player.replay).toHaveBeenCalled();
});

test('nothing can be dragged while the duration is unknown', () => {
  const { player, now, beginScrub, seek } = setUp(0);
  beginScrub();
  seek(5);
  expect(player.currentTime).toBe(0);
  expect(now().scrubbing).toBe(false);
});

test('what has ended plays from the start', () => {
  const { player, tell, now, togglePlayback } = setUp();
  player.pause();
  tell('ended', undefined);
  expect(now()).toMatchObject({ visible: true, position: 60 });
  togglePlayback();
  expect(player.replay).toHaveBeenCalled();
  expect(now()).toMatchObject({ position: 0, playing: true });
});

test('who leaves the app finds the video paused', () => {
  const { player, now, adapt, beginScrub } = setUp();
  beginScrub();
  comeTo('background');
  comeTo('active');
  adapt({ ...PLAYING, autoPlay: false });
  expect(player.playing).toBe(false);
  expect(now()).toMatchObject({ visible: true, scrubbing: false });
});

test('a page that nobody looks at is silent, and takes no commands', () => {
  const { player, now, adapt, toggleControls, togglePlayback } = setUp();
  toggleControls();
  adapt({ ...PLAYING, enabled: false });
  toggleControls();
  togglePlayback();
  expect(player.playing).toBe(false);
  expect(now().visible).toBe(false);
  adapt(PLAYING);
  expect(player.playing).toBe(true);
});

test('a player that is gone before its viewer does no harm', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { player, end } = setUp();
  player.pause.mockImplementation(() => {
    throw new Error('released');
  });
  end();
  expect(warn.mock.calls).toEqual([['[video-viewer] pause_failed', { message: 'released' }]]);
  expect(app.listeners.size).toBe(0);
});
