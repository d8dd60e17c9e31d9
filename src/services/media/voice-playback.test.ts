import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import { sealMedia } from '@/services/crypto/media';
import { bytesToB64 } from '@/services/store/bytes';
import { removeMediaFiles } from './media-folders';
import { createVoicePlayback } from './voice-playback';

const SOUND = Uint8Array.of(1, 2, 3);
const SELF = canonicalDid('ab'.repeat(16));

function setUp() {
  const { ciphertext, ref } = sealMedia(SOUND);
  const sent = { ...ref, ck: bytesToB64(ref.ck), nonce: bytesToB64(ref.nonce) };
  const download = vi.fn(async () => ciphertext.slice());
  const playback = createVoicePlayback({ presign: async (sha256) => sha256, download });
  return { sent, download, ...playback };
}

test.each([
  ['AUDIO/X-WAV', 'wav'],
  ['audio/aac; rate=1', 'm4a'],
  ['constructor', 'm4a'],
])('a voice note of type %s is decrypted into a .%s file', async (mime, extension) => {
  const { sent, download, prepareVoicePlaybackUri } = setUp();
  const file = await prepareVoicePlaybackUri(SELF, sent, mime, () => true);
  expect(file?.endsWith(`/mvoi-${sent.sha256.slice(0, 24)}.${extension}`)).toBe(true);
  expect(fileSystem.read(file ?? '')).toEqual(SOUND);
  await removeMediaFiles(SELF);
  expect(await prepareVoicePlaybackUri(SELF, sent, mime, () => true)).toBe(file);
  expect(download).toHaveBeenCalledTimes(2);
});

test('after a start a voice note plays from where it lies, unless it is only half there', async () => {
  const { sent, prepareVoicePlaybackUri } = setUp();
  const file = (await prepareVoicePlaybackUri(SELF, sent, '', () => true)) ?? '';
  const { download, ...restarted } = setUp();
  expect(await restarted.prepareVoicePlaybackUri(SELF, sent, '', () => true)).toBe(file);
  expect(download).not.toHaveBeenCalled();
  fileSystem.write(file, SOUND.slice(1));
  await restarted.prepareVoicePlaybackUri(SELF, sent, '', () => true).catch(() => {});
  expect(download).toHaveBeenCalled();
});

test('what was given up or changed on the way is not kept', async () => {
  const { sent, download, prepareVoicePlaybackUri } = setUp();
  expect(await prepareVoicePlaybackUri(SELF, sent, '', () => false)).toBeNull();
  download.mockResolvedValue(new Uint8Array(40));
  for (const times of [1, 2]) {
    await expect(prepareVoicePlaybackUri(SELF, sent, '', () => true)).rejects.toThrow();
    expect(download).toHaveBeenCalledTimes(times);
  }
});
