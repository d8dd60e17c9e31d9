import { expect, test } from 'vitest';
import { fileSystem as files } from './file-system';

const bytesOf = (text: string) => new TextEncoder().encode(text);
const textOf = (uri: string) => new TextDecoder().decode(files.read(uri));

function newFolder(): string {
  const folder = `${files.cacheFolder}${crypto.randomUUID()}/`;
  files.makeFolder(folder);
  return folder;
}

test('keeps every byte of a file, and replaces it', () => {
  const file = `${newFolder()}${encodeURIComponent('照片 1%.bin')}`;
  const bytes = Uint8Array.from({ length: 70_000 }, (_, index) => index * 7);
  bytes.set([0xef, 0xbb, 0xbf, 0xff, 0xfe]);
  const writtenAt = Date.now();
  files.write(file, bytes);
  expect(files.read(file)).toEqual(bytes);
  expect(files.info(file)).toMatchObject({ isDirectory: false, size: 70_000 });
  expect(Math.abs((files.info(file)?.modifiedAt ?? 0) - writtenAt)).toBeLessThan(5000);
  files.write(file, bytesOf('short'));
  expect(textOf(file)).toBe('short');
});

test('lists, moves, copies and removes files and folders', async () => {
  const folder = newFolder();
  files.makeFolder(`${folder}a/b/`);
  files.makeFolder(`${folder}a/b/`);
  files.write(`${folder}a/b/one%20two`, bytesOf('1'));
  files.write(`${folder}old`, bytesOf('old'));
  await files.copy(`${folder}a/b/one%20two`, `${folder}copy`);
  files.move(`${folder}copy`, `${folder}old`);
  files.move(`${folder}a`, `${folder}c`);

  expect(files.list(folder).sort()).toEqual(['c', 'old']);
  expect(files.list(`${folder}c/b/`)).toEqual(['one two']);
  expect(textOf(`${folder}old`)).toBe('1');
  expect(files.info(`${folder}c/`)).toMatchObject({ isDirectory: true, size: 0 });

  files.remove(`${folder}c/`);
  files.remove(`${folder}never`);
  expect(files.list(folder)).toEqual(['old']);
  expect(files.info(`${folder}c/b/one%20two`)).toBeNull();
});

test('reads and writes parts of a file', async () => {
  const file = `${newFolder()}file`;
  const writer = files.open(file, 'write');
  writer.write(bytesOf('hello '));
  writer.write(bytesOf('world'));
  writer.offset = 1;
  writer.write(bytesOf('a'));
  writer.close();
  expect(textOf(file)).toBe('hallo world');

  await files.writeAsync(file, bytesOf('hello '));
  const later = files.open(file, 'write');
  await later.writeAsync(bytesOf('hallo '));
  await later.writeAsync(bytesOf('world'));
  later.close();
  expect(await files.readAsync(file)).toEqual(bytesOf('hallo world'));

  const reader = files.open(file, 'read');
  reader.offset = 6;
  const parts = [reader.read(3), await reader.readAsync(10), reader.read(10)];
  expect(parts.map((part) => new TextDecoder().decode(part))).toEqual(['wor', 'ld', '']);
  expect([reader.offset, reader.size]).toEqual([11, 11]);
  reader.close();

  files.open(file, 'write').close();
  expect(files.info(file)?.size).toBe(0);
});

test('what is missing has its code', async () => {
  const folder = newFolder();
  const missing = expect.objectContaining({ code: 'ENOENT' });
  expect(() => files.read(`${folder}file`)).toThrow(missing);
  expect(() => files.open(`${folder}file`, 'read')).toThrow(missing);
  expect(() => files.list(`${folder}folder/`)).toThrow(missing);
  expect(() => files.move(`${folder}file`, `${folder}other`)).toThrow(missing);
  expect(() => files.write(`${folder}folder/file`, bytesOf(''))).toThrow(missing);
  await expect(files.copy(`${folder}file`, `${folder}other`)).rejects.toEqual(missing);
});

test('downloads into a file, or tells why not', async () => {
  const file = `${newFolder()}file`;
  const progress: number[] = [];
  const onProgress = (done: number) => progress.push(done);
  const loaded = files.download('data:text/plain,hello', file, { onProgress });
  expect(await loaded.response).toEqual({ status: 200, body: '' });
  expect(textOf(file)).toBe('hello');
  expect(progress.at(-1)).toBe(5);

  const stopped = files.download('data:text/plain,other', file);
  await stopped.cancel();
  expect(await stopped.response).toBeNull();
  expect(textOf(file)).toBe('hello');
  const unanswered = files.download('http://127.0.0.1:1/', file).response;
  await expect(unanswered).rejects.toMatchObject({ code: 'ERR_NETWORK' });

  // This download is cancelled in the moment in which its last bytes arrive.
  const late = files.download(`data:text/plain,${'x'.repeat(3e6)}`, file, {
    onProgress: (done) => done === 3e6 && late.cancel(),
  });
  expect(await late.response).toBeNull();
});
