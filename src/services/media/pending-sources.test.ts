import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import { utf8 } from '@/services/store/bytes';
import { readableLocalVideo, resolveLocalVideo, retainLocalVideo } from './local-video';
import { archivePendingSources } from './pending-source-archive';
import { removePendingSources, retainPendingFile, retainPendingSources } from './pending-sources';

const OWNER = canonicalDid('00112233445566778899aabbccddeeff');
const FOLDER = `pending-media/${encodeURIComponent(OWNER)}/m1/`;
const { signal } = new AbortController();

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  fileSystem.remove(`${fileSystem.documentFolder}pending-media/`);
});

function fileOf(name: string, text = name): string {
  const uri = `${fileSystem.cacheFolder}${name}`;
  fileSystem.write(uri, utf8(text));
  return uri;
}
const kept = () =>
  fileSystem.info(resolveLocalVideo(FOLDER)) ? fileSystem.list(resolveLocalVideo(FOLDER)) : [];

test('sources are copied once, under names that stay', async () => {
  const picked = ['clip.MOV', 'plain', 'name.verylongext'].map((name) => fileOf(name));
  const copies = await retainPendingSources(OWNER, 'm1', picked);
  expect(copies).toEqual(['0.MOV', '1.bin', '2.bin'].map((name) => FOLDER + name));
  const copy = vi.spyOn(fileSystem, 'copy');
  expect(await retainPendingSources(OWNER, 'm1', copies)).toEqual(copies);
  expect(copy).not.toHaveBeenCalled();
  copy.mockRestore();

  removePendingSources([...copies, ...picked]);
  expect(kept()).toEqual([]);
  expect(picked.map((uri) => fileSystem.info(uri) !== null)).toEqual([true, true, true]);
});

test('half an album is no album', async () => {
  const picked = [fileOf('a.jpg'), fileOf('b.mp4'), `${fileSystem.cacheFolder}gone.jpg`];
  const code = 'MEDIA_SOURCE_COPY_INCOMPLETE';
  await expect(retainPendingSources(OWNER, 'm1', picked)).rejects.toMatchObject({ code });
  expect(kept()).toEqual([]);
  const stopped = retainPendingSources(OWNER, 'm1', picked, AbortSignal.abort());
  await expect(stopped).rejects.toMatchObject({ code: 'ERR_CANCELLED' });
});

test('a file is copied when there is room for all that follows', async () => {
  const uri = fileOf('a.txt');
  const freeSpace = vi.spyOn(fileSystem, 'freeSpace');
  // The file needs space for its copy and two encrypted chunks, besides the reserve that must stay
  // free.
  const required = 5 + 2 * (5 + 16) + 8 * 1024 * 1024;
  freeSpace.mockReturnValue(required - 1);
  const full = retainPendingFile(OWNER, 'm1', uri, 5, signal);
  await expect(full).rejects.toMatchObject({ code: 'ERR_MEDIA_STORAGE_FULL' });
  freeSpace.mockReturnValue(required);
  expect(await retainPendingFile(OWNER, 'm1', uri, 5, signal)).toEqual([`${FOLDER}0.txt`]);
  const changed = retainPendingFile(OWNER, 'm1', uri, 4, signal);
  await expect(changed).rejects.toMatchObject({ code: 'ERR_MEDIA_SOURCE_CHANGED' });
  expect(kept()).toEqual([]);
  freeSpace.mockRestore();
});

test('a video stays for its sender under a short name', async () => {
  const copy = await retainLocalVideo(OWNER, 'm1', fileOf('clip.MOV'));
  expect(copy).toBe(`pending-video/${encodeURIComponent(OWNER)}/m1.mov`);
  const whole = readableLocalVideo(copy) ?? '';
  expect(whole).toBe(fileSystem.documentFolder + copy);
  for (const known of [copy, whole]) expect(await retainLocalVideo(OWNER, 'm2', known)).toBe(copy);
  expect(readableLocalVideo(`${fileSystem.cacheFolder}gone.mp4`)).toBeNull();
  const empty = retainLocalVideo(OWNER, 'm1', fileOf('empty.mp4', ''));
  await expect(empty).rejects.toMatchObject({ code: 'ERR_VIDEO_LOCAL_MISSING' });
});

test.each(['pending-media/../x', 'pending-video/a/%2E%2e/x'])('%s leads nowhere', (uri) => {
  expect(() => resolveLocalVideo(uri)).toThrow('ERR_VIDEO_PATH');
  expect(() => removePendingSources([uri])).toThrow('ERR_VIDEO_PATH');
});

test('what was sent goes where received media lie, or stays', async () => {
  const sha256 = '0123456789abcdef'.repeat(4);
  const ref = { ck: 'a', nonce: 'b', sha256, size: 5 };
  const [video = '', picture = ''] = await retainPendingSources(OWNER, 'm1', [
    fileOf('a.mp4'),
    fileOf('b.jpg'),
  ]);
  const items = [
    { ref, mime: 'video/mp4' },
    { ref: { ...ref, sha256: 'f'.repeat(64) }, mime: 'image/jpeg' },
  ];
  const archived = await archivePendingSources([video, picture], OWNER, items);
  expect(archived).toEqual([expect.stringContaining('received-video-v1'), picture]);
  const wrong = archivePendingSources([video], OWNER, items);
  await expect(wrong).rejects.toMatchObject({ code: 'MEDIA_SOURCE_COUNT_MISMATCH' });
});
