import { SafeAreaProvider } from 'react-native-safe-area-context';
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import ringback from '@/assets/sounds/ringback.wav';
import { CoveredPages } from '@/components/ui/page-modal';
import { KeepRows } from '@/hooks/use-kept-row';
import { film } from '@/platform/media/film-fixture';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { currentIdentityGeneration } from '@/state/accounts';
import { longPress } from '../../../test/long-press';
import { MediaGalleryModal } from './media-gallery-modal';
import { MediaVideo } from './media-video';
import { VideoSeekBar } from './video/video-seek-bar';

const access = vi.hoisted(() => ({
  readableVideoUri: vi.fn(async () => null),
  cachedVideoUri: vi.fn(async (): Promise<string | null> => null),
  resolveVideoUri: vi.fn(),
  invalidateVideoCache: vi.fn(),
  resolveVideoCover: vi.fn(() => new Promise(() => {})),
}));
vi.mock('@/services/media/access/video-access', () => access);

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'warn').mockReturnValue();
});

const FRAME: MediaFrame = {
  ...{ mediaType: 'video', mime: 'video/mp4', w: 1e-300, h: 4, durationMs: 65_000 },
  ref: { sha256: 'a', ck: 'b', nonce: 'c', size: 2048 },
};

test('a video that finds no room says so, and can be tried again', async () => {
  access.resolveVideoUri.mockRejectedValueOnce({ code: 'ERR_MEDIA_STORAGE_FULL' });
  const onLongPress = vi.fn();
  const screen = await render(<MediaVideo frame={FRAME} onLongPress={onLongPress} />);
  await expect.element(screen.getByText('1:05')).toBeVisible();
  await expect.element(screen.getByText('2.0 KB')).toBeVisible();
  await longPress(screen.getByRole('button', { name: '下载' }), 350);
  expect(onLongPress).toHaveBeenCalledTimes(1);
  expect(access.resolveVideoUri).not.toHaveBeenCalled();
  await screen.getByRole('button', { name: '下载' }).click();
  await expect.element(screen.getByText('存储空间不足，请清理后重试')).toBeVisible();
  await screen.getByRole('button', { name: '确认' }).click();
  await expect.element(screen.getByText('存储空间不足，请清理后重试')).not.toBeInTheDocument();

  access.resolveVideoUri.mockResolvedValueOnce('file:///film.mp4');
  await screen.getByRole('button', { name: '重试' }).click();
  await expect.element(screen.getByRole('button', { name: '播放' })).toBeVisible();
});

test('a video of which only the sound can be played says so', async () => {
  access.cachedVideoUri.mockResolvedValue(String(ringback));
  const screen = await render(
    <SafeAreaProvider>
      <MediaVideo frame={FRAME} />
    </SafeAreaProvider>,
  );
  await screen.getByRole('button', { name: '播放' }).click();
  await expect.element(screen.getByText('无法显示此内容')).toBeVisible();
});

const gallery = (
  <MediaGalleryModal
    items={[{ mime: 'image/png' }, FRAME]}
    start={0}
    source={{ generation: currentIdentityGeneration() }}
    onClose={() => {}}
  />
);

test.each([
  ['a video', <MediaVideo key="video" frame={FRAME} />],
  ['the second of several', gallery],
])('after a call %s stands where it was, and plays when it is asked to', async (_, video) => {
  let keptRows = 0;
  const keepRow = () => {
    keptRows += 1;
    return () => {
      keptRows -= 1;
    };
  };
  access.cachedVideoUri.mockResolvedValue(await film());
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue();
  const page = (isInCall: boolean) => (
    <SafeAreaProvider>
      <KeepRows value={keepRow}>
        <CoveredPages value={isInCall}>{video}</CoveredPages>
      </KeepRows>
    </SafeAreaProvider>
  );
  const player = () => document.querySelector('video');
  const screen = await render(page(false));
  if (video === gallery) {
    // Presses the key that turns to the video, and returns how often a video was started.
    // `expect.poll` repeats this, because a press has no effect while the gallery opens and moves
    // the focus.
    const turn = () => userEvent.keyboard('{ArrowRight}').then(() => play.mock.calls.length);
    await expect.poll(turn, { interval: 1000 }).toBe(1);
  } else await screen.getByRole('button', { name: '播放' }).click();
  await expect.poll(() => play.mock.calls.length).toBe(1);
  Object.assign(player() ?? {}, { currentTime: 0.2 });
  await screen.rerender(page(true));
  await expect.poll(player).toBeNull();
  expect(keptRows).toBe(1);
  await screen.rerender(page(false));
  await expect.poll(() => player()?.currentTime).toBe(0.2);
  await screen.getByRole('button', { name: '视频' }).click();
  expect(play).toHaveBeenCalledTimes(1);
  await screen.getByRole('dialog').getByRole('button', { name: '播放' }).click();
  expect(play).toHaveBeenCalledTimes(2);
});

test('keys move a video by five seconds, and don’t turn the page', async () => {
  const [onBegin, onSeek, onFinish, onPageKey] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()];
  document.addEventListener('keydown', onPageKey);
  const bar = (position: number, duration: number) => (
    <VideoSeekBar {...{ position, duration, onBegin, onSeek, onFinish }} />
  );
  const screen = await render(bar(2, 60));
  (screen.getByRole('slider').element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowLeft}{ArrowRight}');
  await screen.rerender(bar(0, 0));
  await userEvent.keyboard('{ArrowRight}');
  expect(onSeek.mock.calls).toEqual([[0], [7]]);
  expect(onFinish.mock.calls).toEqual([[true], [true]]);
  expect(onPageKey).not.toHaveBeenCalled();
  document.removeEventListener('keydown', onPageKey);
});
