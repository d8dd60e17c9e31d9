import type { ImageCommands } from '@/core/message-commands';
import { type CurrentIdentity, captureIdentity } from '@/services/file-preview/identity-capture';
import { invalidateImageCache } from '@/services/media/image-cache';
import { readableLocalVideo } from '@/services/media/local-video';
import { imageCancelled } from './image-download';
import type { createImageTransfer } from './image-transfer';

type ResolveImage = ReturnType<typeof createImageTransfer>['resolveImage'];

interface ImageAccessPorts {
  identity: CurrentIdentity;
  resolveImage: ResolveImage;
}

/**
 * Returns the current identity's pictures as unencrypted files, and downloads missing ones unless
 * told not to. Fails if the identity changes meanwhile.
 */
export function createImageAccess({ identity, resolveImage }: ImageAccessPorts): ImageCommands {
  return {
    async resolveImageUri(ref, localUri, options = {}) {
      const { owner, assertCurrent } = captureIdentity(identity, 'IMAGE');
      const { signal } = options;
      if (signal?.aborted) throw imageCancelled();

      if (ref?.sha256) {
        const uri = await resolveImage(owner, ref, options).finally(assertCurrent);
        if (signal?.aborted) throw imageCancelled();
        return uri;
      }
      // A picture without a reference is the user's own and not uploaded yet, so it can only be
      // read from `localUri`.
      if (!localUri) return null;
      const uri = readableLocalVideo(localUri);
      if (!uri) throw new Error('ERR_IMAGE_LOCAL_MISSING');
      return uri;
    },

    async invalidateImage(ref) {
      const owner = identity.currentIdentity();
      if (owner) invalidateImageCache(owner, ref);
    },
  };
}
