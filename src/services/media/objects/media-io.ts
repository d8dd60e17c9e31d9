import { serverTimeNow } from '@/core/server-time';
import { fileSystem } from '@/platform/file-system';
import { createMediaIo } from './create-media-io';

export const { uploadCiphertext, downloadCiphertext, uploadFileRaw, downloadToFile } =
  createMediaIo({ fileSystem, serverTimeNow });
