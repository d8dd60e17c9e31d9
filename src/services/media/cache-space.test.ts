import { utimesSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { leaveSpace } from './cache-space';

const MB = 1024 ** 2;

test('in a full browser the oldest copies go, videos first, until half of the space is free', () => {
  const { cacheFolder, documentFolder } = fileSystem;
  const copies = [
    ...['received-video-v1/a/1.mp4', 'files-v1/a/1/content.bin'],
    ...['files-v1/a/2/content.bin', 'images-v1/a/0.img'],
  ];
  const files = [...copies.map((name) => cacheFolder + name), `${documentFolder}pending-video/a/0`];
  for (const [age, uri] of files.entries()) {
    fileSystem.makeFolder(uri.slice(0, uri.lastIndexOf('/') + 1));
    fileSystem.write(uri, new Uint8Array(MB));
    utimesSync(new URL(uri), 1000 + age, 1000 + age);
  }
  const left = () => files.filter((uri) => fileSystem.info(uri));
  const freeSpace = vi.spyOn(fileSystem, 'freeSpace').mockReturnValue(MB);
  leaveSpace();
  expect(left()).toEqual(files);

  Object.assign(fileSystem, { emptiesCache: false });
  leaveSpace();
  expect(left()).toEqual(files.slice(2));
  freeSpace.mockReturnValue(2 * MB);
  leaveSpace();
  expect(left()).toEqual(files.slice(2));
});
