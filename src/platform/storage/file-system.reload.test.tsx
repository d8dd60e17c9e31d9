import { expect, test, vi } from 'vitest';
import { addPickedFile, fileBlob, fileSystem } from './file-system.web';

let visits = 0;

/** Loads the module again, as after a reload of the page. */
const reload = async (): Promise<typeof import('./file-system.web')> => {
  const files = await import(
    /* @vite-ignore */ `${new URL('./file-system.web.ts', import.meta.url)}?visit=${++visits}`
  );
  await files.loadFiles();
  return files;
};

test('files are there after a reload, as they were last', async () => {
  const folder = `${fileSystem.documentFolder}media/`;
  fileSystem.makeFolder(folder);
  fileSystem.write(`${folder}removed`, new Uint8Array(1));
  fileSystem.remove(`${folder}removed`);
  fileSystem.write(`${folder}first`, new Uint8Array([1]));
  fileSystem.move(`${folder}first`, `${folder}moved`);
  const writer = fileSystem.open(`${folder}parts`, 'write');
  for (const byte of [1, 2, 3]) writer.write(new Uint8Array([byte]));
  writer.close();

  await vi.waitFor(async () => {
    const files = (await reload()).fileSystem;
    expect(files.list(folder).sort()).toEqual(['moved', 'parts']);
    expect(files.read(`${folder}moved`)).toEqual(new Uint8Array([1]));
    expect(files.read(`${folder}parts`)).toEqual(new Uint8Array([1, 2, 3]));
    expect(files.freeSpace()).toBeGreaterThan(0);
  });
});

test('a chosen file stays where it lies, and only its copy is kept', async () => {
  const picked = addPickedFile(new File(['<p>page</p>'], 'ä 1%.html', { type: 'text/html' }));
  const handle = fileSystem.open(picked, 'read');
  handle.offset = 3;
  expect(new TextDecoder().decode(await handle.readAsync(4))).toBe('page');
  // With this type the browser doesn't run a received or chosen file as a page of the app.
  expect(fileBlob(picked).type).toBe('application/octet-stream');

  const copy = `${fileSystem.documentFolder}copy`;
  await fileSystem.copy(picked, copy);
  const files = (await reload()).fileSystem;
  expect([files.info(picked), files.info(copy)?.size]).toEqual([null, 11]);
});
