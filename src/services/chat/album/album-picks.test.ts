import { expect, test } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { resolveAlbumPicks } from './album-picks';

test('pictures as iPhones take them go out as ones that every phone can show', async () => {
  const photo = `${fileSystem.cacheFolder}IMG_0001.HEIC`;
  fileSystem.write(photo, Uint8Array.of(1));
  const measures = { width: 4, height: 3, duration: 0, creationTime: 0, modificationTime: 0 };
  const asset = { id: 'a', uri: 'ph://a', mediaType: 'photo' as const, ...measures };
  const [sent] = await resolveAlbumPicks([asset], async () => photo);
  expect(sent?.uri).toMatch(/\.jpg$/);
  expect(fileSystem.info(sent?.uri ?? '')?.size).toBe(1);
});
