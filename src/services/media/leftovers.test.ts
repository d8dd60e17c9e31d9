import { utimesSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { removeLeftovers } from './leftovers';

test('half a copy goes with its album, what was shared or chosen goes in time, and the rest stays', () => {
  const { cacheFolder, documentFolder } = fileSystem;
  const owner = encodeURIComponent('did:zq:1');
  const whole = [
    `${cacheFolder}avatar-1`,
    `${cacheFolder}file-shares-v1/1/new/Plan.pdf`,
    `${cacheFolder}Audio/new.m4a`,
    `${documentFolder}pending-media/${owner}/m1/0.mp4`,
    `${documentFolder}pending-video/${owner}/m2.mp4`,
  ];
  const left = [
    `${cacheFolder}mup-1-0.bin`,
    `${cacheFolder}file-shares-v1/1/old/Plan.pdf`,
    `${cacheFolder}Audio/old.m4a`,
    `${cacheFolder}mvideo-1-0.bin`,
    `${cacheFolder}image-download-1-0.bin`,
    `${documentFolder}pending-media/${owner}/m3/0.jpg`,
    `${documentFolder}pending-media/${owner}/m3/1.mp4.7.partial`,
    `${documentFolder}pending-video/${owner}/m4.mp4.8.partial`,
  ];
  for (const uri of [...whole, ...left]) {
    fileSystem.makeFolder(uri.slice(0, uri.lastIndexOf('/') + 1));
    fileSystem.write(uri, new Uint8Array(1));
  }
  for (const old of ['file-shares-v1/1/old/', 'Audio/old.m4a']) {
    utimesSync(new URL(cacheFolder + old), 0, 0);
  }
  removeLeftovers();
  expect([...whole, ...left].filter((uri) => fileSystem.info(uri))).toEqual(whole);
});
