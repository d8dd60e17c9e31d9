import { beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import {
  imageOnDevice,
  invalidateImage,
  resolveImageUri,
} from '@/services/media/access/image-access';
import { identityContext } from '@/state/identity-context';
import { MediaImage } from './media-image';

vi.mock('@/services/media/access/image-access', () => ({
  imageOnDevice: vi.fn(),
  resolveImageUri: vi.fn(),
  invalidateImage: vi.fn(),
}));

const uri = `${fileSystem.cacheFolder}picture.img`;
const ref = { ck: 'ck', nonce: 'nonce', sha256: 'a'.repeat(64), size: 3 * 1024 * 1024 };
const picture = (
  <MediaImage
    frame={{ mediaType: 'image', mime: 'image/jpeg', ref, w: 40, h: 30 }}
    mine={false}
    time="9:41"
  />
);

async function writePicture(): Promise<void> {
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext('2d');
  const file = await canvas.convertToBlob();
  fileSystem.write(uri, new Uint8Array(await file.arrayBuffer()));
}

let finish: (uri: string) => void;
beforeEach(() => {
  identityContext.setCurrentIdentity(canonicalDid('a'.repeat(32)));
  // No picture is on the device, and a download ends only when the test says so.
  vi.mocked(imageOnDevice).mockReturnValue(null);
  vi.mocked(resolveImageUri).mockImplementation(async (_ref, _localUri, options) => {
    if (options?.download === false) return null;
    options?.onProgress?.(0.4);
    return new Promise((resolve, reject) => {
      finish = resolve;
      options?.signal?.addEventListener('abort', () => reject(new Error('left')));
    });
  });
});

test('a picture waits for a press, and its download can be called off', async () => {
  const page = await render(picture);
  const download = page.getByRole('button', { name: '下载' });
  await expect.element(page.getByText('3.0 MB')).toBeVisible();
  await download.click();
  await expect.element(page.getByText('40%')).toBeVisible();
  await page.getByRole('button', { name: '取消' }).click();
  await expect.element(page.getByText('3.0 MB')).toBeVisible();

  await writePicture();
  await download.click();
  await expect.element(page.getByText('40%')).toBeVisible();
  finish(uri);
  await expect.element(page.getByRole('button', { name: '图片' })).toBeVisible();
});

test('a picture that is on the phone is drawn with its row', async () => {
  await writePicture();
  vi.mocked(imageOnDevice).mockReturnValue(uri);
  vi.mocked(resolveImageUri).mockClear();
  const page = await render(picture);
  expect(page.getByRole('button', { name: '图片' }).query()).not.toBeNull();
  expect(resolveImageUri).not.toHaveBeenCalled();
});

test('a picture with too many pixels says so, and is not fetched again', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const fetched = vi.mocked(resolveImageUri);
  const page = await render(picture);
  fetched.mockRejectedValue(new CodedError('ERR_IMAGE_PIXELS'));
  await page.getByRole('button', { name: '下载' }).click();
  await expect.element(page.getByText('无法显示此内容')).toBeVisible();
  expect(page.getByRole('button', { name: '重试' }).query()).toBeNull();
  fetched.mockClear();
  await page.getByRole('button', { name: '图片' }).click();
  expect(fetched).not.toHaveBeenCalled();
});

test('what is no picture is thrown away and fetched anew', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  fileSystem.write(uri, new TextEncoder().encode('<svg onload="alert(1)"/>'));
  const removed = vi.mocked(invalidateImage).mockResolvedValue();
  const page = await render(picture);
  await page.getByRole('button', { name: '下载' }).click();
  await expect.element(page.getByText('40%')).toBeVisible();
  finish(uri);
  await page.getByRole('button', { name: '重试' }).click();
  expect(removed).toHaveBeenCalledWith(ref);
  await expect.element(page.getByText('40%')).toBeVisible();
  await writePicture();
  finish(uri);
  await expect.element(page.getByRole('button', { name: '图片' })).toBeVisible();
});
