import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { createFilePreviewSession } from '@/components/file-preview/preview-session';
import { createDeferred } from '@/lib/deferred';
import { fileSystem as files } from '@/platform/storage/file-system';
import { loadZipModule, type ZipModule } from '@/platform/storage/zip';
import { createIdentityContext } from '@/state/identity-context';
import { didNamed } from '../../../../test/did-named';
import { extractPreviewEntry, unlockPreviewArchive } from './zip-preview-passwords';
import { zipFolderItems } from './zip-preview-rules';
import { createZipPreviewSession } from './zip-preview-session';

const UNPACKED = `${files.cacheFolder}zip-preview-v1/`;
const coded = (code: string) => expect.objectContaining({ code });
const textOf = (uri: string) => new TextDecoder().decode(files.read(uri));
const unpacked = () => files.list(UNPACKED).map((name) => files.list(`${UNPACKED}${name}/`));

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
});

async function saveArchive(contents: Record<string, string>, password?: string): Promise<string> {
  const zip = new ZipWriter(new Uint8ArrayWriter(), { password });
  for (const [name, text] of Object.entries(contents))
    await zip.add(name, new Uint8ArrayReader(new TextEncoder().encode(text)));
  const folder = `${files.cacheFolder}mfile-${crypto.randomUUID().replaceAll('-', '').slice(16)}/`;
  files.makeFolder(folder);
  files.write(`${folder}a.zip`, await zip.close());
  return `${folder}a.zip`;
}

const rowOf = (path: string, size: number) => ({
  ...{ path, size, name: path, isDirectory: false, childCount: 0 },
});

test('at most one file lies unpacked, and none in the end', async () => {
  const archive = await saveArchive({ '文档/My File#1.txt': 'one', b: 'two', '../out': 'x' });
  files.makeFolder(`${archive}.contents/old`);
  files.makeFolder(`${UNPACKED}${crypto.randomUUID()}`);
  const zip = createZipPreviewSession(archive);
  const entries = await zip.list();
  expect(files.info(`${archive}.contents`)).toBeNull();
  expect(unpacked()).toEqual([]);

  const [first] = zipFolderItems(entries, '文档/');
  const [second] = zipFolderItems(entries).filter(({ isDirectory }) => !isDirectory);
  if (!first || !second) throw new Error('not listed');
  expect(textOf(await zip.extract(first, entries))).toBe('one');
  expect(textOf(await zip.extract(second, entries))).toBe('two');
  expect(unpacked()).toEqual([['b']]);

  await expect(zip.extract(rowOf('../out', 1), entries)).rejects.toEqual(
    coded('ERR_UNSAFE_ZIP_PATH'),
  );
  await expect(zip.extract(rowOf('b', 4), entries)).rejects.toEqual(
    coded('ERR_ZIP_ENTRY_SIZE_MISMATCH'),
  );
  expect(unpacked()).toEqual([]);

  await zip.extract(second, entries);
  await Promise.all([zip.dispose(), zip.dispose()]);
  expect(unpacked()).toEqual([]);
  await expect(zip.list()).rejects.toEqual(coded('ERR_CANCELLED'));
});

test('one archive is read at a time, and a closed one stops only its own work', async () => {
  const listing = createDeferred<[]>();
  const fake = {
    listContents: vi.fn(() => listing.promise),
    cancel: vi.fn(async () => listing.reject(new Error('stopped'))),
  };
  const options = { loadZip: async () => fake as unknown as ZipModule };
  const [first, second, third] = ['a', 'b', 'c'].map((uri) =>
    createZipPreviewSession(uri, options),
  );
  if (!first || !second || !third) throw new Error();
  const work = Promise.allSettled([first.list(), second.list(), third.list()]);
  await vi.waitFor(() => expect(fake.listContents).toHaveBeenCalled());
  await second.cancel();
  expect(fake.cancel).not.toHaveBeenCalled();
  fake.listContents.mockResolvedValue([]);
  await first.dispose();
  expect(fake.cancel).toHaveBeenCalledOnce();
  expect(await work).toEqual([
    { status: 'rejected', reason: expect.objectContaining({ message: 'stopped' }) },
    { status: 'rejected', reason: coded('ERR_CANCELLED') },
    { status: 'fulfilled', value: [] },
  ]);
  expect(fake.listContents.mock.calls).toEqual([['a'], ['c']]);
});

test('a locked archive asks until the password is right, and only once', async () => {
  const archive = await saveArchive({ a: 'secret' }, '密码');
  const identity = createIdentityContext();
  identity.setCurrentIdentity(didNamed('ada'));
  const session = createFilePreviewSession('file', identity);
  const worker = createZipPreviewSession(archive, { loadZip: loadZipModule });
  const entries = await worker.list();
  const prompts: (boolean | undefined)[] = [];
  const typed = ['wrong', '密码'];
  session.subscribe(() => {
    const { phase, passwordPrompt: prompt } = session.getSnapshot();
    if (phase !== 'password' || !prompt) return;
    prompts.push(prompt.error);
    queueMicrotask(() => session.submitPassword(prompt.id, typed.shift() ?? ''));
  });

  const begin = (entryPath?: string) => {
    const task = session.begin({ entryPath }, 'loading');
    if (!task) throw new Error('refused');
    return { session, task, worker, entries, archiveName: 'a.zip' };
  };
  await unlockPreviewArchive(begin());
  expect(prompts).toEqual([false, true]);
  // Some programs don't mark a locked entry as encrypted.
  const listed = entries.map((entry) => ({ ...entry, isEncrypted: false }));
  const uri = await extractPreviewEntry({ ...begin('a'), entries: listed, item: rowOf('a', 6) });
  expect(textOf(uri)).toBe('secret');
  expect(prompts).toHaveLength(2);

  const late = begin('b');
  session.invalidate();
  await expect(unlockPreviewArchive(late)).rejects.toEqual(coded('ERR_CANCELLED'));
  await worker.dispose();
});
