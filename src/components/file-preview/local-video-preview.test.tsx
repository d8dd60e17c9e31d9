import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { film } from '@/platform/media/film-fixture';
import { fileSystem as files } from '@/platform/storage/file-system';
import { LocalVideoPreview } from './local-video-preview';

vi.mock('@/platform/media/video-player', async (original) => ({
  ...(await original<object>()),
  PLAYS_BY_NAME: true,
}));

test('where players go by its name, a received video has one while it is looked at', async () => {
  const uri = await film();
  const preview = <LocalVideoPreview uri={uri} name="Holiday.MOV" onError={vi.fn()} />;
  const screen = await render(preview);
  await expect.poll(() => document.querySelector('video')?.readyState).toBeGreaterThan(1);
  const copies = `${files.cacheFolder}video-preview-v1/`;
  const [folder] = files.list(copies);
  expect(files.list(`${copies}${folder}/`)).toEqual(['video.MOV']);
  await screen.unmount();
  expect(files.list(copies)).toEqual([]);
});
