import { createQueue } from '@/lib/queue';
import { loadAvatarImage } from '@/platform/media/avatar-loaders';
import { fileSystem } from '@/platform/storage/file-system';
import { withTemporaryFile } from './objects/temporary-file';

const QUALITY = 0.85;

/** Each large picture takes seconds and hundreds of megabytes, so never two are drawn at once. */
const inTurn = createQueue();

/**
 * Makes a large picture from somebody else small before it is kept. Otherwise it would take that
 * much each time it is shown. Rejects if the picture can't be drawn.
 */
export const smallerPicture = (file: string, longest: number): Promise<Uint8Array> =>
  inTurn(async () => {
    const { saveJpeg } = await loadAvatarImage();
    const small = await saveJpeg(file, { quality: QUALITY, longest });
    return withTemporaryFile(small, '[smaller-picture] cleanup failed', () =>
      fileSystem.readAsync(small),
    );
  });
