import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ZipArchiveView } from './zip-archive-view';

const file = (path: string) => ({ path, size: 1, isDirectory: false, isEncrypted: false });

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a long folder begins where one was, and its path leads back', async () => {
  const entries = Array.from({ length: 10_000 }, (_, at) => file(`photos/may/${10_000 + at}.jpg`));
  const [onFolder, onFile] = [vi.fn(), vi.fn()];
  await render(
    <View style={{ height: 500 }}>
      <ZipArchiveView
        archiveName="All.zip"
        archiveSize={1}
        entries={entries}
        folder="photos/may/"
        cameFrom="photos/may/17000.jpg"
        listOpen
        onOpenList={() => {}}
        onFolder={onFolder}
        onFile={onFile}
      />
    </View>,
  );
  await expect.element(button('17000.jpg')).toBeInViewport();
  await button('17000.jpg').click();
  expect(onFile).toHaveBeenCalledWith(expect.objectContaining({ path: 'photos/may/17000.jpg' }));
  await button('photos').click();
  await button('All').click();
  expect(onFolder.mock.calls).toEqual([['photos/'], ['']]);
});

test.each([9, 12])('back from the last of %i files, one finds them all', async (count) => {
  const entries = Array.from({ length: count }, (_, at) => file(`${10 + at}.jpg`));
  await render(
    // As high as in the app, below the preview's header.
    <View style={{ height: innerHeight - 92 }}>
      <ZipArchiveView
        archiveName="All.zip"
        archiveSize={1}
        entries={entries}
        folder=""
        cameFrom={`${9 + count}.jpg`}
        listOpen
        onOpenList={() => {}}
        onFolder={() => {}}
        onFile={() => {}}
      />
    </View>,
  );
  await expect.element(button(`${9 + count}.jpg`)).toBeInViewport({ ratio: 1 });
  await expect.element(button('10.jpg')).toBeInTheDocument();
});
