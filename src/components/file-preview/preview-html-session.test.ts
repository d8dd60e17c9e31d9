import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { fileSystem as files } from '@/platform/storage/file-system';
import { createPreviewFolders } from './preview-folders';
import { createPreviewHtmlSession } from './preview-html-session';

const ROOT = `${files.cacheFolder}document-preview-v1/`;

test('writes a page once, and deletes it when it is done', async () => {
  const page = createPreviewHtmlSession();
  const createHtml = vi.fn(async () => '<p>页</p>');
  const [uri] = await Promise.all([page.prepare(createHtml), page.prepare(createHtml)]);
  expect(createHtml).toHaveBeenCalledOnce();
  expect(new TextDecoder().decode(files.read(uri))).toBe('<p>页</p>');
  await Promise.all([page.dispose(), page.dispose()]);
  expect(files.list(ROOT)).toEqual([]);
  await expect(page.prepare(createHtml)).rejects.toMatchObject({ code: 'ERR_CANCELLED' });
});

test('leaves nothing of a page that is closed while it is made', async () => {
  const page = createPreviewHtmlSession();
  const html = createDeferred<string>();
  const preparation = page.prepare(() => html.promise);
  const disposal = page.dispose();
  html.resolve('late');
  await expect(preparation).rejects.toMatchObject({ code: 'ERR_CANCELLED' });
  await disposal;
  expect(files.list(ROOT)).toEqual([]);
});

test('removes what killed apps left behind, and nothing else', () => {
  const room = crypto.randomUUID();
  const root = `${files.cacheFolder}${room}/`;
  const folders = createPreviewFolders(room);
  const inUse = folders.make();
  files.makeFolder(`${root}${crypto.randomUUID()}/inside`);
  files.makeFolder(`${root}other`);
  files.write(`${root}${room}`, new Uint8Array(1));
  const next = folders.make();
  const names = [inUse, next].map((folder) => folder.slice(root.length, -1));
  expect(files.list(root).sort()).toEqual([...names, 'other', room].sort());
  folders.remove(next);
  expect(files.info(next)).toBeNull();
});
