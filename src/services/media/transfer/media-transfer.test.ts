import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import { MEDIA_CHUNK_BYTES } from '@/services/chat/codecs/media-limits';
import { createMediaTransfer } from './media-transfer';
import { breaksOff, playMediaStore, refuses } from './store-fixture';
import { createTransferIo } from './transfer-io';
import { createTransferRequests } from './transfer-requests';
import { createTransferWorkspaces } from './transfer-workspace';

const OWNER = canonicalDid('0a'.repeat(16));
const MAX = 100 * 1024 * 1024;

let store: Awaited<ReturnType<typeof playMediaStore>>;
beforeAll(async () => {
  store = await playMediaStore();
});
afterAll(() => store.stop());
beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  for (const list of [store.faults, store.asked]) list.length = 0;
  store.objects.clear();
});

const workspaces = `${fileSystem.documentFolder}video-transfer-v1/${encodeURIComponent(OWNER)}/`;
const leftovers = () => [
  ...(fileSystem.info(workspaces) ? fileSystem.list(workspaces) : []),
  ...fileSystem.list(fileSystem.cacheFolder).filter((name) => name.startsWith('mvideo-')),
];

function setUp(files = fileSystem) {
  const io = createTransferIo(files);
  return createMediaTransfer({
    io,
    requests: createTransferRequests({ files, io }),
    createTransferWorkspace: createTransferWorkspaces(files),
    presignMedia: store.presignMedia,
  });
}

function sourceOf(size: number): { uri: string; bytes: Uint8Array } {
  const bytes = new Uint8Array(size).map((_, index) => index % 251);
  const uri = `${fileSystem.documentFolder}source`;
  fileSystem.write(uri, bytes);
  return { uri, bytes };
}

const received = `${fileSystem.documentFolder}received`;
const publish = (merged: string) => {
  fileSystem.move(merged, received);
  return received;
};
const isSame = (uri: string, bytes: Uint8Array) =>
  Buffer.compare(fileSystem.read(uri), bytes) === 0;

test.each([
  ['nothing', 0, [0]],
  ['a whole chunk', MEDIA_CHUNK_BYTES, [MEDIA_CHUNK_BYTES]],
  ['a chunk and a byte', MEDIA_CHUNK_BYTES + 1, [MEDIA_CHUNK_BYTES, 1]],
])('%s arrives with the same bytes, and leaves no file behind', async (_name, size, sizes) => {
  const transfer = setUp();
  const { uri, bytes } = sourceOf(size);
  const sent: number[] = [];
  const manifest = await transfer.uploadMediaChunks(uri, {
    ...{ kind: 'file', maxBytes: MAX, onProgress: (progress) => sent.push(progress) },
  });
  expect(manifest).toMatchObject({ version: 2, size, chunkSize: MEDIA_CHUNK_BYTES });
  expect(manifest.refs.map((ref) => ref.size)).toEqual(sizes);
  expect([...store.objects.values()].map(({ length }) => length)).toEqual(
    sizes.map((length) => length + 16),
  );

  const arrived: number[] = [];
  const { refs } = manifest;
  const onProgress = (progress: number) => {
    arrived.push(progress);
  };
  const options = { kind: 'file' as const, refs, size, onProgress, publish };
  expect(await transfer.downloadMediaChunks(OWNER, options)).toBe(received);
  expect(isSame(received, bytes)).toBe(true);
  expect(leftovers()).toEqual([]);
  for (const progress of [sent, arrived]) {
    expect(progress).toEqual([...progress].sort((a, b) => a - b));
    expect(progress.at(-1)).toBe(1);
  }
  expect(arrived.filter((progress) => progress > 0.99)).toEqual([1]);
});

test('a broken connection and a busy server cost another attempt, with a new address', async () => {
  const transfer = setUp();
  const { uri, bytes } = sourceOf(1000);
  store.faults.push(refuses(503));
  const options = { kind: 'video' as const, maxBytes: MAX };
  const { refs, size } = await transfer.uploadMediaChunks(uri, options);
  expect(store.asked).toHaveLength(2);

  store.faults.push(breaksOff);
  await transfer.downloadMediaChunks(OWNER, { kind: 'video', refs, size, publish });
  expect(isSame(received, bytes)).toBe(true);
  expect(store.asked).toHaveLength(4);
  expect(leftovers()).toEqual([]);
});

test('an upload that failed goes on where it stopped, and keeps nobody from a download', async () => {
  const transfer = setUp();
  const options = { kind: 'file' as const, maxBytes: MAX };
  const small = await transfer.uploadMediaChunks(sourceOf(10).uri, options);
  const { uri, bytes } = sourceOf(MEDIA_CHUNK_BYTES + 1);
  store.asked.length = 0;
  store.faults.push(async (request, response) => {
    await transfer.downloadMediaChunks(OWNER, { kind: 'file', ...small, publish });
    store.faults.push(refuses(403));
    await refuses(200)(request, response);
  });
  await expect(transfer.uploadMediaChunks(uri, options)).rejects.toMatchObject({ status: 403 });
  const { refs, size } = await transfer.uploadMediaChunks(uri, options);
  expect([size, refs.map((ref) => ref.size)]).toEqual([bytes.length, [MEDIA_CHUNK_BYTES, 1]]);
  expect(store.asked.map((request) => request.slice(0, 3))).toEqual(['PUT', 'GET', 'PUT', 'PUT']);
  // After a success nothing is continued: the next upload of the same file starts from the
  // beginning, because it belongs to another message.
  await transfer.uploadMediaChunks(uri, options);
  expect(store.asked).toHaveLength(6);
  expect(leftovers()).toEqual([]);
});

test.each([
  [
    'changed',
    (object: Buffer) => object.fill(~(object[0] ?? 0), 0, 1),
    { code: 'MEDIA_DECRYPT_FAILED' },
  ],
  ['short', (object: Buffer) => object.subarray(1), { code: 'ERR_VIDEO_SIZE' }],
  ['oversized', (object: Buffer) => Buffer.concat([object, object]), { code: 'ERR_VIDEO_SIZE' }],
  ['missing', () => null, { code: 'ERR_DOWNLOAD', status: 404 }],
])('of an object that is %s nothing is kept', async (_name, damage, failure) => {
  const transfer = setUp();
  const options = { kind: 'file' as const, maxBytes: MAX };
  const { refs, size } = await transfer.uploadMediaChunks(sourceOf(1000).uri, options);
  for (const [key, object] of store.objects) {
    const damaged = damage(object);
    if (damaged) store.objects.set(key, damaged);
    else store.objects.delete(key);
  }
  const published = vi.fn();
  const download = { kind: 'file' as const, refs, size, publish: published };
  await expect(transfer.downloadMediaChunks(OWNER, download)).rejects.toMatchObject(failure);
  expect(store.asked).toHaveLength(2);
  expect(published).not.toHaveBeenCalled();
  expect(leftovers()).toEqual([]);
});

test('whoever cancels stops the request, and the next transfer begins', async () => {
  const transfer = setUp();
  const { uri } = sourceOf(1000);
  const controller = new AbortController();
  const { signal } = controller;
  store.faults.push(() => controller.abort());
  const options = { kind: 'file' as const, maxBytes: MAX };
  const stopped = transfer.uploadMediaChunks(uri, { ...options, signal });
  const waiting = transfer.uploadMediaChunks(uri, { ...options, signal });
  const next = transfer.uploadMediaChunks(uri, options);
  const cancelled = expect.objectContaining({ code: 'ERR_CANCELLED' });
  await expect(stopped).rejects.toEqual(cancelled);
  await expect(waiting).rejects.toEqual(cancelled);
  const { refs, size } = await next;
  expect(store.asked).toHaveLength(2);

  const second = new AbortController();
  store.faults.push((_request, response) => {
    response.writeHead(200).write('a beginning', () => second.abort());
  });
  const download = { kind: 'file' as const, refs, size, publish, signal: second.signal };
  await expect(transfer.downloadMediaChunks(OWNER, download)).rejects.toEqual(cancelled);
  expect(leftovers()).toEqual([]);
});

test('a full disk is told as such, before and while it fills up', async () => {
  const { uri } = sourceOf(1000);
  const options = { kind: 'file' as const, maxBytes: MAX };
  const { refs, size } = await setUp().uploadMediaChunks(uri, options);
  const full = { code: 'ERR_MEDIA_STORAGE_FULL' };

  const small = setUp({ ...fileSystem, freeSpace: () => 1000 });
  await expect(small.uploadMediaChunks(uri, options)).rejects.toMatchObject(full);

  const filling = setUp({
    ...fileSystem,
    open(file, mode) {
      const handle = fileSystem.open(file, mode);
      const write = async () => {
        throw Object.assign(new Error('write'), { code: 'ENOSPC' });
      };
      return Object.defineProperties(handle, { writeAsync: { value: write } });
    },
  });
  const download = { kind: 'file' as const, refs, size, publish };
  await expect(filling.downloadMediaChunks(OWNER, download)).rejects.toMatchObject(full);
  expect(leftovers()).toEqual([]);
});

test('a source that changes, is empty or too large gives no manifest', async () => {
  const transfer = setUp();
  const { uri } = sourceOf(1000);
  store.faults.push(async (request, response) => {
    fileSystem.write(uri, new Uint8Array(999));
    await refuses(200)(request, response);
  });
  const failure = (message: string) => ({ code: 'ERR_MEDIA_SIZE', message });
  await expect(
    transfer.uploadMediaChunks(uri, { kind: 'file', maxBytes: MAX }),
  ).rejects.toMatchObject(failure('Media source changed during upload'));

  const refused = failure('Media size unavailable or over limit');
  const tooLarge = transfer.uploadMediaChunks(uri, { kind: 'file', maxBytes: 998 });
  await expect(tooLarge).rejects.toMatchObject(refused);
  const empty = transfer.uploadMediaChunks(sourceOf(0).uri, { kind: 'video', maxBytes: MAX });
  await expect(empty).rejects.toMatchObject(refused);
  expect(leftovers()).toEqual([]);
});

test('what a killed process left goes with the first download of the next', async () => {
  const transfer = setUp();
  const options = { kind: 'file' as const, maxBytes: MAX };
  const { refs, size } = await transfer.uploadMediaChunks(sourceOf(10).uri, options);
  fileSystem.makeFolder(`${workspaces}job-1-0/`);
  fileSystem.write(`${workspaces}job-1-0/0.part`, new Uint8Array(10));
  await transfer.downloadMediaChunks(OWNER, { kind: 'file', refs, size, publish });
  expect(leftovers()).toEqual([]);
});
