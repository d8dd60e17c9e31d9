import { saveToMediaLibrary } from '@/platform/media/media-library';
import { fileSystem } from '@/platform/storage/file-system';
import type { QrCodeHandle } from '@/platform/views/qr-code';
import { askMediaLibraryPermission } from '@/services/app-lock/system-ui';
import { b64ToBytes } from '@/services/store/bytes';

/**
 * Saves the drawn code to the photo library. Returns false if the user refuses the permission, and
 * throws if saving fails.
 */
export async function saveQrCode(code: QrCodeHandle, fileName: string): Promise<boolean> {
  const png = await code.toPng();
  if (!png) throw new Error('二维码渲染中');

  const { granted } = await askMediaLibraryPermission('save');
  if (!granted) return false;

  const uri = fileSystem.cacheFolder + fileName;
  fileSystem.write(uri, b64ToBytes(png));
  await saveToMediaLibrary(uri);
  return true;
}
