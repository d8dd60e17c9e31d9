import { expect, test } from 'vitest';
import { onWhite } from './white-ground';

const [WIDTH, HEIGHT] = [37, 23] as const;

const OPAQUE =
  'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEElEQVR42mP438AAQQxwFgBf0gj7ZoGl2gAAAABJRU5ErkJggg==';

function canvas() {
  const drawn = new OffscreenCanvas(WIDTH, HEIGHT);
  const drawing = drawn.getContext('2d', { willReadFrequently: true });
  if (!drawing) throw new Error('no canvas');
  return { drawn, drawing };
}

async function transparentPng(): Promise<Blob> {
  const { drawn, drawing } = canvas();
  // Round shapes and gradients make neighbouring rows differ, so the PNG uses all its row filters.
  const shade = drawing.createLinearGradient(0, 0, WIDTH, HEIGHT);
  shade.addColorStop(0, 'rgba(200, 30, 60, 1)');
  shade.addColorStop(1, 'rgba(20, 90, 250, 0.3)');
  drawing.fillStyle = shade;
  drawing.arc(15, 12, 9, 0, 7);
  drawing.fill();
  return drawn.convertToBlob({ type: 'image/png' });
}

async function pixelsOf(picture: Blob): Promise<Uint8ClampedArray> {
  const { drawing } = canvas();
  drawing.fillStyle = '#fff';
  drawing.fillRect(0, 0, WIDTH, HEIGHT);
  drawing.drawImage(await createImageBitmap(picture), 0, 0);
  return drawing.getImageData(0, 0, WIDTH, HEIGHT).data;
}

test('a transparent picture stands on white, and looks as before', async () => {
  const png = await transparentPng();
  const bytes = new Uint8Array(await png.arrayBuffer());
  const opaque = await onWhite(bytes);
  const [after, before] = await Promise.all([
    pixelsOf(new Blob([opaque as Uint8Array<ArrayBuffer>], { type: 'image/bmp' })),
    pixelsOf(png),
  ]);
  const differences = after.map((value, at) => Math.abs(value - (before[at] ?? 0)));
  expect(Math.max(...differences)).toBeLessThan(3);
  expect(await onWhite(Uint8Array.from(atob(OPAQUE), (byte) => byte.charCodeAt(0)))).toBeNull();
  await expect(onWhite(bytes.slice(0, -100))).rejects.toMatchObject({ code: 'ENOSPC' });
});
