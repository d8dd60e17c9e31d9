import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { fileSystem } from '@/platform/storage/file-system';
import { ImageView } from './image-view';

const uri = `${fileSystem.cacheFolder}picture.png`;

async function draw(width: number, height: number) {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d');
  const png = await (await canvas.convertToBlob()).arrayBuffer();
  fileSystem.write(uri, new Uint8Array(png));
}

test('shows a file, and tells when there is none', async () => {
  const onLoad = vi.fn();
  const onError = vi.fn();
  const page = (file: string) => (
    <ImageView uri={file} onLoad={onLoad} onError={onError} style={{ height: 20, width: 20 }} />
  );
  await draw(8, 5);
  const { rerender } = await render(page(uri));
  await expect.poll(() => onLoad.mock.calls).toEqual([[{ width: 8, height: 5 }]]);
  await rerender(page(`${uri}.missing`));
  await expect.poll(() => onError.mock.calls.length).toBe(1);
});
