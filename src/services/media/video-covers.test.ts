import { expect, test, vi } from 'vitest';
import { utf8 } from '@/services/store/bytes';
import { createVideoCovers, VIDEO_COVER_CANCELLED } from './video-covers';

function setUp() {
  const running: { uri: string; end(): void; fail(): void }[] = [];
  const extractCover = vi.fn(
    (uri: string) =>
      new Promise<string>((resolve, reject) => {
        const end = () => resolve(`${uri}.jpg`);
        running.push({ uri, end, fail: () => reject(new Error('no frame')) });
      }),
  );
  vi.spyOn(console, 'warn').mockReturnValue();
  const takeFile = utf8;
  return { running, extractCover, covers: createVideoCovers({ extractCover, takeFile }) };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));

test('two covers are made at once, each for all who ask, and then known', async () => {
  const { running, extractCover, covers } = setUp();
  const asked = ['a', 'b', 'c', 'a'].map((uri) => covers.videoCover(uri));
  await settled();
  expect(running.map(({ uri }) => uri)).toEqual(['a', 'b']);
  running[0]?.end();
  await settled();
  expect(running.map(({ uri }) => uri)).toEqual(['a', 'b', 'c']);
  for (const { end } of running) end();
  expect(await Promise.all(asked)).toEqual(['a.jpg', 'b.jpg', 'c.jpg', 'a.jpg'].map(utf8));

  await covers.videoCover('a');
  expect(extractCover).toHaveBeenCalledTimes(3);
});

test('a cover is given up when the last who waits has left', async () => {
  const { running, extractCover, covers } = setUp();
  for (const uri of ['a', 'b']) void covers.videoCover(uri);
  const controllers = [new AbortController(), new AbortController(), new AbortController()];
  const [first, second, third] = controllers.map(({ signal }, index) =>
    covers.videoCover(index < 2 ? 'c' : 'd', { signal }),
  );
  const cancelled = { message: VIDEO_COVER_CANCELLED };
  controllers[0]?.abort();
  await expect(first).rejects.toMatchObject(cancelled);
  controllers[2]?.abort();
  await expect(third).rejects.toMatchObject(cancelled);
  for (const { end } of running) end();
  await settled();
  running.at(-1)?.end();
  expect(await second).toEqual(utf8('c.jpg'));
  expect(extractCover).toHaveBeenCalledTimes(3);
});

test('a failure is tried again after a pause, as often as was asked', async () => {
  vi.useFakeTimers();
  const { running, covers } = setUp();
  const cover = covers.videoCover('a', { attempts: 3 });
  const failure = expect(cover).rejects.toThrow('no frame');
  const counts: number[] = [];
  await vi.advanceTimersByTimeAsync(0);
  for (const pause of [400, 200, 1300, 300]) {
    running.at(-1)?.fail();
    await vi.advanceTimersByTimeAsync(pause);
    counts.push(running.length);
  }
  expect(counts).toEqual([1, 2, 2, 3]);
  running.at(-1)?.fail();
  await failure;
  vi.useRealTimers();
});
