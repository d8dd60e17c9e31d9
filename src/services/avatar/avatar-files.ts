import { loadAvatarImage } from '@/platform/media/avatar-loaders';
import { presignMedia } from '@/services/media/objects/media-gateway';
import { peekAvatarUri } from './avatar-media';
import { createAvatarFiles } from './create-avatar-files';

export { AVATAR_DOWNLOAD_TIMEOUT_MS, AVATAR_RETRY_DELAYS_MS } from './create-avatar-files';

export const {
  avatarFileUri,
  readAvatarFile,
  prepareAvatarFile,
  cancelAvatarDownloads,
  removeAvatarFile,
  pruneAvatarFiles,
  removeAvatarAccountFiles,
} = createAvatarFiles({
  loadImage: loadAvatarImage,
  peekAvatarUri,
  presignMedia,
});
