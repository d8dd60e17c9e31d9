import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { imageSize } from '@/platform/media/image';
import { fileSystem } from '@/platform/storage/file-system';
import { newPicture } from './avatar-fixture';
import { looseAvatarFile, ownAvatarFolder } from './avatar-places';
import { createAvatarDownload } from './create-avatar-download';
import { createAvatarLocalCache } from './create-avatar-local-cache';
import { createAvatarMedia } from './create-avatar-media';

let owners = 0;

const drawnFrom = (file: string): string => `${file}-drawn`;

function setUp() {
  vi.spyOn(console, 'warn').mockReturnValue();
  const texts = new Map<string, string>();
  const ownAvatars = createAvatarLocalCache({
    getString: async (key) => texts.get(key) ?? null,
    setString: async (key, text) => void texts.set(key, text),
    remove: async (key) => void texts.delete(key),
    serverTimeNow: () => 1,
  });
  const uploadFileRaw = vi.fn(async () => {});
  const presignMedia = vi.fn(async () => 'https://media.example/1');
  async function drawAvatar(file: string) {
    await fileSystem.copy(file, drawnFrom(file));
    return drawnFrom(file);
  }
  const loadImage = async () => ({ imageSize });
  const { downloadAvatar } = createAvatarDownload({ loadImage, presignMedia });
  const ports = { drawAvatar, presignMedia, uploadFileRaw, downloadAvatar, ownAvatars };
  const owner = `${++owners}`.padStart(32, 'a');
  return { ...ownAvatars, ...ports, ...createAvatarMedia(ports), owner, did: canonicalDid(owner) };
}

const { signal } = new AbortController();

test('an uploaded picture is named after its bytes, and its owner keeps a copy', async () => {
  const { uploadAvatar, peekAvatarUri, owner, did, uploadFileRaw } = setUp();
  const { file, key, bytes } = newPicture();
  expect(await uploadAvatar(file, did)).toBe(key);
  expect(await uploadAvatar(file, did)).toBe(key);
  expect(uploadFileRaw).toHaveBeenCalledWith('https://media.example/1', drawnFrom(file));
  const [name, ...others] = fileSystem.list(ownAvatarFolder(owner));
  expect([`avatar/${name}`, others]).toEqual([key, []]);
  expect(peekAvatarUri(key)).toBe(`${ownAvatarFolder(owner)}${name}`);
  expect(fileSystem.read(peekAvatarUri(key) ?? '')).toEqual(bytes);
});

test('the picture of somebody else is tried once, one’s own four times', async () => {
  vi.useFakeTimers();
  const { scheduleAvatarResolution, presignMedia, readAvatarSnapshot, owner } = setUp();
  const { key, url } = newPicture();
  presignMedia.mockRejectedValue(new Error('offline'));
  await scheduleAvatarResolution(key, '', signal);
  expect(presignMedia).toHaveBeenCalledTimes(1);

  const search = scheduleAvatarResolution(key, owner, signal);
  await vi.advanceTimersByTimeAsync(12_000);
  await search;
  expect(presignMedia).toHaveBeenCalledTimes(5);

  presignMedia.mockResolvedValue(url);
  await Promise.all([1, 2].map(() => scheduleAvatarResolution(key, '', signal)));
  expect(presignMedia).toHaveBeenCalledTimes(6);
  expect(readAvatarSnapshot(key, owner)).toBe(looseAvatarFile(key));
  vi.useRealTimers();
});

test('the last good own picture stands in for a new one, until it is cleared', async () => {
  const { owner, did, ...media } = setUp();
  const { file, key } = newPicture();
  await media.uploadAvatar(file, did);
  await media.persistDisplayedAvatar(key, owner, signal);
  const shown = media.readAvatarSnapshot('avatar/new', owner);
  expect(shown).toBe(media.peekAvatarUri(key));
  expect(await media.readLastOwnAvatar(owner)).toEqual({ key, uri: shown });

  const reading = media.loadOwnFallback(owner);
  await media.clearOwnAvatarDisplay(did);
  await reading;
  expect(media.readAvatarSnapshot('avatar/new', owner)).toBeNull();
  expect(await media.readLastOwnAvatar(owner)).toBeNull();
  expect(media.readOwnAvatar(owner, key)).toBe(shown);

  await media.clearOwnAvatarDisplay(did, true);
  expect(media.peekAvatarUri(key)).toBeUndefined();
  expect(fileSystem.info(ownAvatarFolder(owner))).toBeNull();
});

test('the server can’t exchange the own picture, and one that it has exchanged is cured', async () => {
  const { owner, presignMedia, saveOwnAvatar, ...media } = setUp();
  const [own, other] = [newPicture(), newPicture()];
  presignMedia.mockResolvedValue(other.url);
  await media.scheduleAvatarResolution(own.key, '', signal);
  expect(media.readAvatarSnapshot(own.key, owner)).toBeNull();

  await saveOwnAvatar(owner, own.key, other.file);
  await media.rememberOwnAvatar(owner, own.key);
  await media.loadOwnFallback(owner);
  expect(media.readAvatarSnapshot(own.key, owner)).toBeNull();
  presignMedia.mockResolvedValue(own.url);
  await media.scheduleAvatarResolution(own.key, owner, signal);
  expect(fileSystem.read(media.readAvatarSnapshot(own.key, owner) ?? '')).toEqual(own.bytes);
});

test('a late note doesn’t bring back a picture that was forgotten', async () => {
  const { owner, saveOwnAvatar, ...own } = setUp();
  const { file, key } = newPicture();
  const copies = await Promise.all([1, 2].map(() => saveOwnAvatar(owner, key, file)));
  expect(copies).toEqual([own.readOwnAvatar(owner, key), own.readOwnAvatar(owner, key)]);
  await Promise.all([own.rememberOwnAvatar(owner, key), own.forgetLastOwnAvatar(owner)]);
  expect(await own.readLastOwnAvatar(owner)).toBeNull();
  expect(await saveOwnAvatar('nobody', key, file)).toBeNull();
  expect(await saveOwnAvatar(owner, 'builtin:mood-01', file)).toBeNull();
});
