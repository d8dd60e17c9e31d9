import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ZipArchiveView } from './zip-archive-view';

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a long folder begins where one was, and its path leads back', async () => {
  const entries = Array.from({ length: 10_000 }, (_, at) => ({
    ...{ path: `photos/may/${10_000 + at}.jpg`, size: 1, isDirectory: false, isEncrypted: false },
  }));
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
