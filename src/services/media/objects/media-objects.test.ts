import { createServer } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { hexToBytes } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { ed25519Verify } from '@/services/crypto/primitives';
import { b64ToBytes, utf8 } from '@/services/store/bytes';
import { playStores } from '@/services/store/servers-fixture';
import { mediaKey, presignMedia } from './media-gateway';
import { downloadCiphertext, uploadCiphertext, uploadFileRaw } from './media-io';

/**
 * The body of the last upload. The server stores it and answers with the status in the request's
 * path.
 */
let kept = Buffer.alloc(0);
const server = createServer(async (request, response) => {
  const body = await buffer(request);
  if (request.method === 'PUT') kept = body;
  response.writeHead(Number(request.url?.slice(1)));
  response.end(request.method === 'GET' ? kept : '');
});
let base = '';

beforeAll(async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
});
afterAll(() => server.close());

test('sealed bytes go out and come back, and leave no file behind', async () => {
  const bytes = Uint8Array.from({ length: 3000 }, (_, index) => index * 7);
  const progress = vi.fn();
  await Promise.all([
    uploadCiphertext(`${base}/204`, bytes, { onProgress: progress }),
    uploadCiphertext(`${base}/200`, bytes),
  ]);
  expect(progress).toHaveBeenLastCalledWith(1);
  expect(await downloadCiphertext(`${base}/200`, 3000)).toEqual(bytes);
  const larger = downloadCiphertext(`${base}/200`, 2999);
  await expect(larger).rejects.toMatchObject({ code: 'ERR_VIDEO_SIZE' });
  expect(fileSystem.list(fileSystem.cacheFolder)).toEqual([]);
});

test('a refusal has a code, and leaves no file behind', async () => {
  const upload = uploadCiphertext(`${base}/300`, new Uint8Array(1));
  await expect(upload).rejects.toMatchObject({
    code: 'ERR_UPLOAD',
    message: 'media 上传失败 HTTP 300',
  });
  await expect(downloadCiphertext(`${base}/404`, 1)).rejects.toMatchObject({
    code: 'ERR_DOWNLOAD',
    message: 'media 下载失败 HTTP 404',
  });
  expect(fileSystem.list(fileSystem.cacheFolder)).toEqual([]);
});

test('pictures travel as files', async () => {
  const source = `${fileSystem.documentFolder}a`;
  fileSystem.write(source, utf8('picture'));
  await uploadFileRaw(`${base}/200`, source);
  expect(await downloadCiphertext(`${base}/200`, 7)).toEqual(utf8('picture'));
  await expect(uploadFileRaw(`${base}/403`, source)).rejects.toThrow('头像上传失败 HTTP 403');
});

test('an address is asked for with a signature over method and key', async () => {
  const { asked, session } = playStores(() => ({ url: 'https://media.example/1' }));
  const key = mediaKey('0'.repeat(64));
  expect(await presignMedia(key, 'put')).toBe('https://media.example/1');
  const { sig_signer, grant } = (asked[0]?.body ?? {}) as Record<string, never>;
  const signed = utf8(`presign:v1:put:media/${'0'.repeat(64)}`);
  const signature = b64ToBytes(sig_signer ?? '');
  expect(ed25519Verify(signature, signed, hexToBytes(session.signerPub))).toBe(true);
  expect(Object.keys(grant ?? {})).toEqual(['signer_pub', 'did', 'sig_acct_ik']);

  playStores(() => ({ url: '' }));
  await expect(presignMedia(key, 'get')).rejects.toMatchObject({ code: 'ERR_PRESIGN' });
});
