import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { fileSystem } from '@/platform/storage/file-system';
import { forgetPickedFiles } from '@/platform/storage/picked-files';
import { pickDocument } from './document-picker';
import { pickPicture } from './image-picker';
import {
  mediaFileUri,
  queryMedia,
  reselectMedia,
  saveToMediaLibrary,
  takeChosenMedia,
  watchMediaLibrary,
} from './media-library';

/** Simulates the user's choice in the file dialog, which tests can't open. */
let choose: (input: HTMLInputElement) => void;

beforeEach(() => {
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (
    this: HTMLInputElement,
  ) {
    choose(this);
  });
});

function chooses(...files: File[]) {
  choose = (input) => {
    const transfer = new DataTransfer();
    for (const file of files) transfer.items.add(file);
    input.files = transfer.files;
    input.dispatchEvent(new Event('change'));
  };
}

/**
 * Runs the task right after a click, because browsers open a file dialog only within a few seconds
 * after one.
 */
async function afterClick<T>(task: () => Promise<T>): Promise<T> {
  const clicked = new Promise((resolve) => addEventListener('click', resolve, { once: true }));
  const [result] = await Promise.all([clicked.then(task), userEvent.click(document.body)]);
  return result;
}

async function picture(name: string, lastModified = 0): Promise<File> {
  const canvas = new OffscreenCanvas(30, 20);
  canvas.getContext('2d')?.fillRect(0, 0, 30, 20);
  return new File([await canvas.convertToBlob()], name, { type: 'image/png', lastModified });
}

test('a document stays where it lies', async () => {
  chooses(new File(['hello'], 'ä 1%.txt', { type: 'text/plain' }));
  const picked = await afterClick(pickDocument);
  expect(picked).toMatchObject({ name: 'ä 1%.txt', size: 5, mimeType: 'text/plain' });
  expect(new TextDecoder().decode(fileSystem.read(picked?.uri ?? ''))).toBe('hello');
});

const drawing = () =>
  new File(['<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>'], 'c.svg', {
    type: 'image/svg+xml',
  });

test('a picture comes with its size, and one that chats can’t show without', async () => {
  chooses(await picture('a.png'));
  expect(await afterClick(pickPicture)).toMatchObject({
    mimeType: 'image/png',
    width: 30,
    height: 20,
  });
  chooses(new File(['x'], 'b.png', { type: 'image/png' }));
  expect(await afterClick(pickPicture)).toMatchObject({ width: 0, height: 0 });
  chooses(drawing());
  expect(await afterClick(pickPicture)).toMatchObject({ width: 0, height: 0 });
});

test('a closed dialog gives nothing', async () => {
  choose = (input) => input.dispatchEvent(new Event('cancel'));
  expect(await afterClick(pickDocument)).toBeNull();
  expect(document.querySelector('input[type=file]')).toBeNull();
});

test('the media library is what was chosen, until the identity changes', async () => {
  const onChange = vi.fn();
  const stop = watchMediaLibrary(onChange);
  chooses(await picture('old.png', 1), await picture('new.png', 3), await picture('mid.png', 2));
  await afterClick(() => reselectMedia(['photo']));
  stop();
  expect(onChange).toHaveBeenCalledTimes(1);

  const query = { kinds: ['photo' as const], sortBy: 'creationTime' as const, first: 2 };
  const page = await queryMedia(query);
  expect(page).toMatchObject({ totalCount: 3, hasNextPage: true });
  expect(page.assets.map(({ creationTime }) => creationTime)).toEqual([3, 2]);
  const last = await queryMedia({ ...query, after: page.endCursor ?? undefined });
  expect(last).toMatchObject({ hasNextPage: false, assets: [{ creationTime: 1, width: 30 }] });
  expect((await queryMedia({ ...query, kinds: ['video'] })).assets).toEqual([]);

  const [first] = page.assets;
  const uri = await mediaFileUri(first?.id ?? '');
  expect(uri).toMatch(/new\.png$/);
  expect(takeChosenMedia()).toHaveLength(3);
  chooses(await picture('other.png'), await picture('old.png', 1));
  await afterClick(() => reselectMedia(['photo']));
  expect(takeChosenMedia().map(({ uri }) => uri.split('/').at(-1))).toEqual([
    'other.png',
    'old.png',
  ]);
  expect(await queryMedia(query)).toMatchObject({ totalCount: 4 });

  forgetPickedFiles();
  expect(await queryMedia(query)).toMatchObject({ totalCount: 0, assets: [] });
  await expect(mediaFileUri(first?.id ?? '')).rejects.toThrow();
});

test('what chats can’t show is handed over, but takes no place in the library', async () => {
  chooses(drawing(), await picture('a.png'), new File(['x'], 'b.mp4', { type: 'video/mp4' }));
  await afterClick(() => reselectMedia(['photo', 'video']));
  expect(takeChosenMedia().map(({ width }) => width)).toEqual([0, 30, 0]);
  const page = await queryMedia({ kinds: ['photo', 'video'], sortBy: 'creationTime', first: 9 });
  expect(page.totalCount).toBe(1);
  expect(page.assets.map(({ uri }) => uri.split('/').at(-1))).toEqual(['a.png']);
});

test('saving a picture downloads it', async () => {
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockReturnValue();
  const uri = `${fileSystem.cacheFolder}card%201.png`;
  fileSystem.write(uri, Uint8Array.of(1, 2));
  await saveToMediaLibrary(uri);

  const link = click.mock.contexts[0] as HTMLAnchorElement;
  expect(link.download).toBe('card 1.png');
  expect(new Uint8Array(await (await fetch(link.href)).arrayBuffer())).toEqual(Uint8Array.of(1, 2));
});
