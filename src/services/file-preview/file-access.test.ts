import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import { fileCacheKey } from '@/services/media/cache-keys';
import { createIdentityContext } from '@/state/identity-context';
import { createFileAccess, type FileAccessPorts } from './create-file-access';

const ANN = canonicalDid('a'.repeat(32));
const BOB = canonicalDid('b'.repeat(32));

let hashes = 0;

function setUp() {
  vi.spyOn(console, 'warn').mockReturnValue();
  hashes += 1;
  const sha256 = String(hashes).padStart(64, '0');
  const file = { ...{ sha256, ck: 'ck', nonce: 'nonce', size: 4 } };
  const identity = createIdentityContext();
  identity.setCurrentIdentity(ANN);
  const downloads: { options: Parameters<FileAccessPorts['receiveFile']>[2]; end(): void }[] = [];
  const receiveFile = vi.fn<FileAccessPorts['receiveFile']>(
    (_owner, _file, options) =>
      new Promise((resolve, reject) => {
        downloads.push({ options, end: () => resolve('file:///received') });
        options?.signal?.addEventListener('abort', () => reject(new Error('stopped')));
      }),
  );
  const sharing = { canShareFiles: vi.fn(async () => true), shareFile: vi.fn(async () => {}) };
  const access = createFileAccess({ identity, sharing, receiveFile });
  const load = (options = {}, localUri?: string) =>
    access.resolveFileUri(file, 'a.txt', localUri, options);
  const begun = (count: number) => vi.waitFor(() => expect(downloads).toHaveLength(count));
  return { file, identity, downloads, sharing, load, begun, ...access };
}

const CANCELLED = { code: 'ERR_CANCELLED', message: 'File preview cancelled' };

test('one download serves all who ask, until the last has left', async () => {
  const { downloads, load, begun } = setUp();
  const [early, late] = [vi.fn(), vi.fn()];
  const [first, second] = [new AbortController(), new AbortController()];
  const leaving = load({ signal: first.signal, onProgress: early });
  await begun(1);
  downloads[0]?.options?.onProgress?.(0.5);
  const staying = load({ signal: second.signal, onProgress: late });
  await vi.waitFor(() => expect(late).toHaveBeenCalledWith(0.5));

  first.abort();
  await expect(leaving).rejects.toMatchObject(CANCELLED);
  expect(downloads[0]?.options?.signal?.aborted).toBe(false);
  second.abort();
  await expect(staying).rejects.toMatchObject(CANCELLED);
  expect(downloads[0]?.options?.signal?.aborted).toBe(true);

  const again = load();
  await begun(2);
  downloads[1]?.end();
  expect(await again).toBe('file:///received');
});

test('a change of identity ends the download', async () => {
  const { identity, load, begun } = setUp();
  const loading = load();
  await begun(1);
  identity.setCurrentIdentity(BOB);
  await expect(loading).rejects.toThrow('ERR_FILE_ACCOUNT_CHANGED');
  identity.setCurrentIdentity(null);
  await expect(load()).rejects.toThrow('ERR_FILE_ACCOUNT_REQUIRED');
});

test("the sender's own copy is taken if it is whole, and shared under its name", async () => {
  const { file, sharing, load, begun, shareFile } = setUp();
  fileSystem.makeFolder(`${fileSystem.documentFolder}pending-media/`);
  const own = `pending-media/${file.sha256}`;
  fileSystem.write(fileSystem.documentFolder + own, new Uint8Array(3));
  void load({ signal: AbortSignal.timeout(100) }, own).catch(() => {});
  await begun(1);
  await new Promise((resolve) => setTimeout(resolve, 150));

  fileSystem.write(fileSystem.documentFolder + own, new Uint8Array(4));
  const uri = await load({}, own);
  expect(uri).toContain(fileCacheKey(ANN, file));
  expect(fileSystem.info(fileSystem.documentFolder + own)).not.toBeNull();
  await begun(1);

  await shareFile(file, uri, 'a.txt', '文件', 'text/plain');
  const shared = { title: 'a.txt', mimeType: 'text/plain' };
  expect(sharing.shareFile).toHaveBeenCalledWith(expect.stringMatching(/\/a\.txt$/), shared);
});

test('a failure is told by its code, and its log names no address', async () => {
  const { file, identity } = setUp();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const cause = Object.assign(new Error('GET https://a.b/c?key=1 failed'), { status: 404 });
  const { resolveFileUri } = createFileAccess({
    identity,
    receiveFile: () => Promise.reject(cause),
    sharing: { canShareFiles: async () => false, shareFile: async () => {} },
  });
  const loading = resolveFileUri(file, 'a.txt');
  await expect(loading).rejects.toMatchObject({ code: 'ERR_FILE_LOAD', status: 404, cause });
  expect(JSON.stringify(warn.mock.calls)).toContain('GET [url] failed');
  expect(JSON.stringify(warn.mock.calls)).not.toContain('key=1');
});
