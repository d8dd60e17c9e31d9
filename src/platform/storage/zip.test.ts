import {
  configure,
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipWriter,
  type ZipWriterConstructorOptions,
} from '@zip.js/zip.js';
import { expect, test } from 'vitest';
import { fileSystem as files } from './file-system';
import { decodeGbk } from './gbk';
import { loadZipModule } from './zip';

const LIMIT = 1_000_000;
const text = (value: string) => new TextEncoder().encode(value);
const coded = (code: string) => expect.objectContaining({ code });

function newFolder(): string {
  const folder = `${files.cacheFolder}${crypto.randomUUID()}/`;
  files.makeFolder(folder);
  return folder;
}

function saved(bytes: Uint8Array): string {
  const archive = `${newFolder()}archive.zip`;
  files.write(archive, bytes);
  return archive;
}

async function packed(
  entries: Record<string, string>,
  options: ZipWriterConstructorOptions = {},
): Promise<Uint8Array> {
  configure({ useWebWorkers: false });
  const zip = new ZipWriter(new Uint8ArrayWriter(), options);
  for (const [name, content] of Object.entries(entries))
    await zip.add(name, new Uint8ArrayReader(text(content)));
  return zip.close();
}

test('lists an archive, and unpacks one entry', async () => {
  const zip = await loadZipModule();
  const content = '报告 '.repeat(50_000);
  const archive = saved(await packed({ '文档/a b#1.txt': content, '../outside.txt': 'x', c: '' }));
  expect(await zip.listContents(archive)).toEqual([
    { path: '文档/a b#1.txt', size: text(content).length, isDirectory: false, isEncrypted: false },
    expect.objectContaining({ path: '../outside.txt' }),
    expect.objectContaining({ path: 'c', size: 0 }),
  ]);

  const folder = newFolder();
  await zip.unzipLimited(archive, folder, '文档/a b#1.txt', LIMIT);
  const file = `${folder}${encodeURIComponent('文档')}/a%20b%231.txt`;
  expect(files.read(file)).toEqual(text(content));

  const outside = zip.unzipLimited(archive, folder, '../outside.txt', LIMIT);
  await expect(outside).rejects.toEqual(coded('ERR_CORRUPT_ARCHIVE'));
  const large = zip.unzipLimited(archive, folder, '文档/a b#1.txt', 100);
  await expect(large).rejects.toEqual(coded('ERR_SIZE_LIMIT'));
});

test.each([
  { lock: 'AES', zipCrypto: false },
  { lock: 'the old encryption', zipCrypto: true },
])('opens an archive locked with $lock only by its password', async ({ zipCrypto }) => {
  const zip = await loadZipModule();
  const contents = { a: 'secret '.repeat(99), empty: '' };
  const archive = saved(await packed(contents, { password: '密码', zipCrypto }));
  const [first] = await zip.listContents(archive);
  expect(first).toMatchObject({ path: 'a', isEncrypted: true });
  const folder = newFolder();
  const unlocked = zip.unzipLimited(archive, folder, 'a', LIMIT);
  await expect(unlocked).rejects.toEqual(coded('ERR_PASSWORD_REQUIRED'));
  // The quick check of the older encryption accepts one in 256 wrong passwords, so about one of
  // these 300 passes it.
  for (let guess = 0; guess < (zipCrypto ? 300 : 3); guess++) {
    const wrong = zip.verifyPasswordLimited(archive, `${guess}`, LIMIT);
    await expect(wrong).rejects.toEqual(coded('ERR_WRONG_PASSWORD'));
  }
  expect(await zip.verifyPasswordLimited(archive, '密码', LIMIT)).toBe(true);
  await zip.unzipLimited(archive, folder, 'a', LIMIT, '密码');
  expect(files.read(`${folder}a`)).toEqual(text(contents.a));
  await zip.unzipLimited(archive, folder, 'empty', LIMIT, '密码');
  expect(files.info(`${folder}empty`)?.size).toBe(0);
});

test('gives up an entry that holds more than it says, or is damaged', async () => {
  const zip = await loadZipModule();
  const bytes = await packed({ a: 'much more than ten bytes '.repeat(9999) });
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const directory = view.getUint32(bytes.length - 6, true);
  const lying = bytes.slice();
  new DataView(lying.buffer).setUint32(directory + 24, 10, true);
  const damaged = bytes.slice();
  damaged.fill(7, 60, 90);
  for (const broken of [lying, damaged]) {
    const unpacking = zip.unzipLimited(saved(broken), newFolder(), 'a', LIMIT);
    await expect(unpacking).rejects.toEqual(coded('ERR_CORRUPT_ARCHIVE'));
  }
  for (const broken of [bytes.slice(0, -30), text('no archive'), new Uint8Array()])
    await expect(zip.listContents(saved(broken))).rejects.toEqual(coded('ERR_CORRUPT_ARCHIVE'));

  const silent = bytes.slice();
  new DataView(silent.buffer).setUint32(directory + 24, 0, true);
  const folder = newFolder();
  await zip.unzipLimited(saved(silent), folder, 'a', LIMIT);
  expect(files.info(`${folder}a`)?.size).toBe(0);
});

test('does not look for years for what lies behind the end', async () => {
  const zip = await loadZipModule();
  const bytes = await packed({ a: 'x' }, { zip64: true, level: 0 });
  const directory = String.fromCharCode(...bytes).indexOf('PK\x01\x02');
  const PACKED_SIZE = 46 + 'a'.length + 12;
  const view = new DataView(bytes.buffer, bytes.byteOffset + directory);
  view.setBigUint64(PACKED_SIZE, 2n ** 50n, true);
  view.setBigUint64(PACKED_SIZE - 8, 999n, true);
  const unpacking = zip.unzipLimited(saved(bytes), newFolder(), 'a', LIMIT);
  await expect(unpacking).rejects.toEqual(coded('ERR_CORRUPT_ARCHIVE'));
});

test('blames no password for what it cannot unpack', async () => {
  const zip = await loadZipModule();
  const bytes = await packed({ a: 'secret '.repeat(99) }, { password: 'right', zipCrypto: true });
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const BZIP2 = 12;
  view.setUint16(view.getUint32(bytes.length - 6, true) + 10, BZIP2, true);
  const test = zip.verifyPasswordLimited(saved(bytes), 'right', LIMIT);
  await expect(test).rejects.toEqual(coded('ERR_CORRUPT_ARCHIVE'));
});

test('stops when asked to', async () => {
  const zip = await loadZipModule();
  const archive = saved(await packed({ a: 'x'.repeat(5_000_000) }));
  const unpacking = zip.unzipLimited(archive, newFolder(), 'a', LIMIT * 10);
  await zip.cancel();
  await expect(unpacking).rejects.toEqual(coded('ERR_CANCELLED'));
});

test('reads names of older programs', async () => {
  const name = Uint8Array.of(0x61, 0xb8, 0xb1, 0xb1, 0xbe, 0x2e, 0x74);
  expect(decodeGbk(name)).toBe('a副本.t');
  const zip = await loadZipModule();
  const encodeText = () => Uint8Array.of(0x50, 0x72, 0x81, 0x66);
  const archive = saved(await packed({ a: '' }, { encodeText, useUnicodeFileNames: false }));
  expect(await zip.listContents(archive)).toEqual([expect.objectContaining({ path: 'Prüf' })]);
});
