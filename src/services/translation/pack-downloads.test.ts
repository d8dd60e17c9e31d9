import { expect, onTestFinished, test, vi } from 'vitest';
import { downloadPackPair } from './pack-downloads';
import {
  completeObservedPacks,
  fakeProgressPercent,
  type PackDownload,
  packRowsFrom,
} from './pack-rules';

test.each([
  [0, 1, 0],
  [1000, 1, 7],
  [10_000, 1, 48],
  [10_000, 2, 29],
  [3_600_000, 1, 90],
])('after %i ms of %i models a download shows %i %%', (elapsedMs, models, percent) => {
  expect(fakeProgressPercent(elapsedMs, models)).toBe(percent);
});

test('languages that are ready come first, and none is translated into itself', () => {
  const downloading = { startedAt: 0, models: 1, tgt: 'zh' };
  const downloads = new Map<string, PackDownload>([
    ['ko', { error: true }],
    ['en', downloading],
  ]);
  const states = (present: string[]) =>
    packRowsFrom('zh', present, downloads).map(({ src, state }) => `${src} ${state}`);
  expect(states([])).toHaveLength(16);
  expect(states(['ko', 'ja'])).not.toContain('ja ready');
  expect(states(['ko', 'ja', 'zh']).slice(0, 3)).toEqual([
    'ja ready',
    'en downloading',
    'ko failed',
  ]);
  expect(completeObservedPacks(downloads, ['en'])).toBe(downloads);
  expect(completeObservedPacks(downloads, ['en', 'zh']).get('en')).toMatchObject({ done: true });
});

/** Runs a download with the given translator and returns the events that the screen would get. */
async function downloaded(
  present: string[],
  downloadLanguage: (model: string, models: string[]) => Promise<void>,
) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const models = [...present];
  const seen: unknown[] = [];
  const access = {
    downloadedLanguages: async () => [...models],
    downloadLanguage: (model: string) => downloadLanguage(model, models),
  };
  await downloadPackPair(access, 'ja', 'zh-Hans', present, {
    started: (count) => seen.push(count),
    downloaded: (found) => seen.push(found),
    failed: () => seen.push('failed'),
  });
  return seen;
}

test('fetches what a pair of languages lacks, and believes its eyes when the system is late', async () => {
  const arrives = async (model: string, models: string[]) => void models.push(model);
  expect(await downloaded([], arrives)).toEqual([2, ['zh', 'ja']]);
  expect(await downloaded(['zh'], arrives)).toEqual([1, ['zh', 'ja']]);
  expect(await downloaded(['zh', 'ja'], arrives)).toEqual([['zh', 'ja']]);
  expect(await downloaded([], () => Promise.reject(new Error('offline')))).toEqual([2, 'failed']);

  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const late = downloaded(['zh'], (model, models) => {
    models.push(model);
    return new Promise(() => {});
  });
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await late).toEqual([1, ['zh', 'ja']]);
});
