import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { imageSize } from '@/platform/media/image';
import { fileSystem } from '@/platform/storage/file-system';
import { newPicture } from './avatar-fixture';
import { ownAvatarFolder, seenAvatarFolder } from './avatar-places';
import { createAvatarDownload } from './create-avatar-download';
import { createAvatarFiles } from './create-avatar-files';

/** The header of a picture with 30,000 × 30,000 pixels. */
const HUGE_PNG = `data:;base64,${btoa('\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0u0\0\0u0')}`;

let accounts = 0;

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => void vi.useRealTimers());

function setUp(drawing = { imageSize }) {
  const presignMedia = vi.fn(async (): Promise<string> => Promise.reject(new Error('offline')));
  const peekAvatarUri = vi.fn((): string | undefined => undefined);
  const account = `${++accounts}`.padStart(32, 'b');
  const names = () => fileSystem.list(seenAvatarFolder(account));
  const download = createAvatarDownload({ loadImage: async () => drawing, presignMedia });
  const files = createAvatarFiles({ ...download, peekAvatarUri });
  return { ...files, presignMedia, peekAvatarUri, account, names };
}

test('a picture is downloaded once, whoever asks for it', async () => {
  const { prepareAvatarFile, readAvatarFile, account, presignMedia, names } = setUp();
  const { key, bytes, url } = newPicture();
  presignMedia.mockResolvedValue(url);
  const [file] = await Promise.all([1, 2].map(() => prepareAvatarFile(account, key)));
  const inCapitals = `avatar/${key.slice('avatar/'.length).toUpperCase()}`;
  expect(await prepareAvatarFile(account, inCapitals)).toBe(file);
  expect(fileSystem.read(file ?? '')).toEqual(bytes);
  expect(readAvatarFile(account, key)).toBe(file);
  expect(presignMedia).toHaveBeenCalledOnce();
  expect(names()).toHaveLength(1);
  await expect(prepareAvatarFile(account, 'builtin:mood-01')).rejects.toThrow('ERR_AVATAR_KEY');
});

test('a picture that lies elsewhere on the device is copied, if it is the right one', async () => {
  const { prepareAvatarFile, account, presignMedia, peekAvatarUri } = setUp();
  const { key, file, bytes } = newPicture();
  peekAvatarUri.mockReturnValue(newPicture().file);
  fileSystem.makeFolder(ownAvatarFolder(account));
  await fileSystem.copy(file, ownAvatarFolder(account) + key.slice('avatar/'.length));
  expect(fileSystem.read(await prepareAvatarFile(account, key))).toEqual(bytes);
  expect(presignMedia).not.toHaveBeenCalled();
});

test.each([
  ['no answer', () => new Promise<string>(() => {}), 'ERR_AVATAR_TIMEOUT', 4 * 15_000],
  ['no connection', () => Promise.reject(new Error('offline')), 'offline', 0],
  ['nothing', async () => 'data:,', 'ERR_AVATAR_EMPTY', 0],
])('gives up for now after the fourth attempt that got %s', async (_, presign, message, ms) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { prepareAvatarFile, account, presignMedia, names } = setUp();
  presignMedia.mockImplementation(presign);
  const { key, url } = newPicture();
  const failure = expect(prepareAvatarFile(account, key)).rejects.toThrow(message);
  let isOver = false;
  void failure.then(() => {
    isOver = true;
  });
  let passed = 0;
  for (; !isOver; passed += 500) {
    await vi.advanceTimersByTimeAsync(500);
    await new Promise(setImmediate);
  }
  await failure;
  expect(presignMedia).toHaveBeenCalledTimes(4);
  expect(Math.abs(passed - ms - 12_000)).toBeLessThanOrEqual(2000);
  expect(names()).toEqual([]);

  presignMedia.mockResolvedValue(url);
  expect(await prepareAvatarFile(account, key)).toContain(account);
});

test.each<[string, string, string, typeof imageSize?]>([
  ['is none', 'data:,text', 'ERR_AVATAR_IMAGE'],
  ['is another one', newPicture().url, 'ERR_AVATAR_OTHER'],
  ['has 900 million pixels', HUGE_PNG, 'ERR_AVATAR_IMAGE'],
  ['can’t be drawn', newPicture().url, 'damaged', async () => Promise.reject(new Error('damaged'))],
  ['is far too large', `data:,${'x'.repeat(11_000_000)}`, 'ERR_AVATAR_SIZE'],
])('a picture that %s is downloaded again only after a while', async (_, url, message, size) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const drawing = { imageSize: size ?? imageSize };
  const { prepareAvatarFile, account, presignMedia, names } = setUp(drawing);
  const { key, url: good } = newPicture();
  presignMedia.mockResolvedValue(url);
  const downloadsAfter = async (seconds: number) => {
    vi.setSystemTime(Date.now() + seconds * 1000);
    await expect(prepareAvatarFile(account, key)).rejects.toThrow(message);
    return presignMedia.mock.calls.length;
  };
  expect(await downloadsAfter(0)).toBe(1);
  expect(await downloadsAfter(50)).toBe(1);
  expect(await downloadsAfter(10)).toBe(2);
  expect(await downloadsAfter(230)).toBe(2);
  expect(names()).toEqual([]);

  // The failure has passed: the network now delivers the picture, and there is memory to draw it.
  vi.setSystemTime(Date.now() + 10_000);
  presignMedia.mockResolvedValue(good);
  drawing.imageSize = imageSize;
  expect(await prepareAvatarFile(account, key)).toContain(account);
});

test('what is cancelled ends at once, and can begin anew', async () => {
  const { prepareAvatarFile, cancelAvatarDownloads, account, presignMedia } = setUp();
  const { key, url } = newPicture();
  const first = prepareAvatarFile(account, key);
  const failure = expect(first).rejects.toThrow('ERR_AVATAR_CANCELLED');
  await vi.waitFor(() => expect(presignMedia).toHaveBeenCalled());
  cancelAvatarDownloads(account.toUpperCase());
  presignMedia.mockResolvedValue(url);
  expect(await prepareAvatarFile(account, key)).toContain(account);
  await failure;
});

test('pruning leaves what is in use, and what isn’t ours', () => {
  const { pruneAvatarFiles, account, names } = setUp();
  const [kept, gone] = ['1', '2'].map((digit) => digit.repeat(64)) as [string, string];
  expect(pruneAvatarFiles(account, [])).toEqual([]);
  fileSystem.makeFolder(seenAvatarFolder(account));
  for (const name of [kept, gone, `${kept}.tmp-3`, 'notes.txt']) {
    fileSystem.write(seenAvatarFolder(account) + name, Uint8Array.of(1));
  }
  pruneAvatarFiles(account, [`avatar/${kept.toUpperCase()}`], () => false);
  expect(names()).toHaveLength(4);
  const refs = [`avatar/${kept.toUpperCase()}`, `avatar/${'3'.repeat(64)}`, 'builtin:mood-01'];
  expect(pruneAvatarFiles(account, refs)).toEqual(refs.slice(0, 1));
  expect(names().sort()).toEqual([kept, 'notes.txt']);
});
