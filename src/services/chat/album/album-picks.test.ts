import { expect, test } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { resolveAlbumPicks } from './album-picks';

const measures = { width: 4, height: 3, duration: 0, creationTime: 0, modificationTime: 0 };
const photoOf = (id: string) => ({
  id,
  uri: `ph://${id}`,
  mediaType: 'photo' as const,
  ...measures,
});

test('pictures as iPhones take them go out as ones that every phone can show', async () => {
  const photo = `${fileSystem.cacheFolder}IMG_0001.HEIC`;
  fileSystem.write(photo, Uint8Array.of(1));
  const [sent] = await resolveAlbumPicks([photoOf('a')], async () => photo);
  expect(sent?.uri).toMatch(/\.jpg$/);
  expect(fileSystem.info(sent?.uri ?? '')?.size).toBe(1);
});

test('the pictures of an album are never all in memory', async () => {
  let held = 0;
  let most = 0;
  const sent = await resolveAlbumPicks([...'abcdefghi'].map(photoOf), async ({ id }) => {
    held += 1;
    most = Math.max(most, held);
    await Promise.resolve();
    held -= 1;
    return `file:///${id}.jpg`;
  });
  expect(most).toBe(2);
  expect(sent.map(({ uri }) => uri.at(-5)).join('')).toBe('abcdefghi');
});
