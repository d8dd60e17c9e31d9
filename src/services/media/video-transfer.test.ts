import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import type { mediaTransfer } from './transfer/media-transfer';
import { createVideoTransfer } from './video-transfer';

type Download = Parameters<(typeof mediaTransfer)['downloadMediaChunks']>[1];

const OWNER = canonicalDid('0'.repeat(32));
const ref = { sha256: 'a'.repeat(64), ck: 'ck', nonce: 'nonce', size: 5 };
const video: MediaItem = { mime: 'video/quicktime', ref };

function setUp() {
  const downloads: { options: Download; end(): void; fail(): void }[] = [];
  const downloadMediaChunks = (_owner: string, options: Download) =>
    new Promise<string>((resolve, reject) => {
      const file = `${fileSystem.documentFolder}0.part`;
      const end = () => {
        fileSystem.write(file, new Uint8Array(5));
        resolve(options.publish(file));
      };
      downloads.push({ options, end, fail: () => reject(new Error('no')) });
    });
  const transfer = { downloadMediaChunks, uploadMediaChunks: vi.fn() };
  const begun = (count: number) => vi.waitFor(() => expect(downloads).toHaveLength(count));
  return { downloads, begun, ...createVideoTransfer(transfer) };
}

test('all who ask wait for one download, and see how far it is', async () => {
  const { downloads, begun, resolveVideoUri } = setUp();
  const [early, late, cached] = [vi.fn(), vi.fn(), vi.fn()];
  const first = resolveVideoUri(OWNER, video, early);
  await begun(1);
  downloads[0]?.options.onProgress?.(0.5);
  const second = resolveVideoUri(OWNER, video, late);
  downloads[0]?.options.onProgress?.(0.4);
  downloads[0]?.end();
  expect(await first).toBe(await second);
  expect(await first).toMatch(/\.mov$/);
  expect(late.mock.calls).toEqual([[0.5], [0.5]]);

  expect(await resolveVideoUri(OWNER, video, cached)).toBe(await first);
  expect(cached.mock.calls).toEqual([[1]]);
  expect(downloads).toHaveLength(1);
});

test('a failure reaches all, and the next request begins anew', async () => {
  const { downloads, begun, resolveVideoUri } = setUp();
  const webm = { ...video, mime: 'video/webm' };
  const both = [resolveVideoUri(OWNER, webm), resolveVideoUri(OWNER, webm)];
  await begun(1);
  downloads[0]?.fail();
  for (const request of both) await expect(request).rejects.toThrow('no');
  const again = resolveVideoUri(OWNER, webm);
  await begun(2);
  downloads[1]?.end();
  expect(await again).toMatch(/\.webm$/);
});

test('an identity that leaves the device takes its downloads along, and may come back', async () => {
  const { downloads, begun, cancelVideoDownloads, resolveVideoUri } = setUp();
  const mp4 = { ...video, mime: 'video/mp4' };
  const left = resolveVideoUri(OWNER, mp4);
  void resolveVideoUri(canonicalDid('1'.repeat(32)), mp4);
  await begun(2);
  cancelVideoDownloads(OWNER);
  downloads[0]?.fail();
  await expect(left).rejects.toThrow();

  void resolveVideoUri(OWNER, mp4);
  await begun(3);
  const areOver = downloads.map(({ options }) => options.signal?.aborted);
  expect(areOver).toEqual([true, false, false]);
});

test.each([
  ['ERR_VIDEO_SIZE', { ref: { ...ref, size: 0 } }],
  ['ERR_VIDEO_SIZE', { ref: { ...ref, sha256: '' } }],
  [
    'ERR_VIDEO_MANIFEST',
    { videoChunks: { version: 2 as const, size: 9, chunkSize: 8, refs: [ref] } },
  ],
])('%s before anything is asked for', async (code, source) => {
  const { downloads, resolveVideoUri } = setUp();
  const request = resolveVideoUri(OWNER, { mime: 'video/mp4', ...source });
  await expect(request).rejects.toMatchObject({ code });
  expect(downloads).toEqual([]);
});
