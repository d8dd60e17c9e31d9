import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import { createIdentityContext } from '@/state/identity-context';
import { createVideoAccess } from './create-video-access';

const ANN = canonicalDid('a'.repeat(32));
const BOB = canonicalDid('b'.repeat(32));
const VIDEO = { mime: 'video/mp4', ref: { sha256: 'a', ck: 'b', nonce: 'c', size: 4 } };

function setUp() {
  const identity = createIdentityContext();
  let end = () => {};
  let report = (_progress: number) => {};
  const transfer = {
    invalidateVideoCache: vi.fn(),
    resolveVideoUri: vi.fn((_owner, _video, onProgress = report) => {
      report = onProgress;
      return new Promise<string>((resolve) => {
        end = () => resolve('file:///video');
      });
    }),
  };
  const access = createVideoAccess(identity, transfer);
  return { identity, access, end: () => end(), report: (progress: number) => report(progress) };
}

test('a download belongs to the identity that began it', async () => {
  const { identity, access, end, report } = setUp();
  await expect(access.resolveVideoUri(VIDEO)).rejects.toThrow('ERR_VIDEO_ACCOUNT_REQUIRED');

  identity.setCurrentIdentity(ANN);
  const onProgress = vi.fn();
  const lost = access.resolveVideoUri(VIDEO, onProgress);
  report(0.2);
  identity.setCurrentIdentity(BOB);
  report(0.4);
  end();
  await expect(lost).rejects.toThrow('ERR_VIDEO_ACCOUNT_CHANGED');
  expect(onProgress.mock.calls).toEqual([[0.2]]);

  const kept = access.resolveVideoUri(VIDEO);
  identity.setCurrentIdentity(ANN);
  identity.setCurrentIdentity(BOB);
  end();
  expect(await kept).toBe('file:///video');
});

test('only a file that holds something can be played', async () => {
  const { access } = setUp();
  const [video, empty] = ['v.mp4', 'e.mp4'].map((name) => `${fileSystem.documentFolder}${name}`);
  fileSystem.write(video ?? '', new Uint8Array(3));
  fileSystem.write(empty ?? '', new Uint8Array());
  expect(await access.readableVideoUri(video ?? '')).toBe(video);
  expect(await access.readableVideoUri(empty ?? '')).toBeNull();
  expect(await access.readableVideoUri(fileSystem.documentFolder)).toBeNull();
  await expect(access.readableVideoUri('pending-video/../v.mp4')).rejects.toThrow('ERR_VIDEO_PATH');
  await expect(access.resolveVideoCover(empty ?? '')).rejects.toThrow('ERR_VIDEO_LOCAL_MISSING');
  // The cover must not be written to a file, which would stay after the video is deleted.
  const files = fileSystem.list(fileSystem.cacheFolder);
  expect(await access.resolveVideoCover(video ?? '')).toMatch(/^data:image\/jpeg;base64,\/9j/);
  expect(fileSystem.list(fileSystem.cacheFolder)).toEqual(files);
});
