import { loadAvatarImage } from '@/platform/media/avatar-loaders';
import { presignMedia } from '@/services/media/objects/media-gateway';
import { createAvatarDownload } from './create-avatar-download';

export const { copyAvatar, downloadAvatar } = createAvatarDownload({
  loadImage: loadAvatarImage,
  presignMedia,
});
