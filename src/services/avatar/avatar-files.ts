import * as downloads from './avatar-download';
import { peekAvatarUri } from './avatar-media';
import { createAvatarFiles } from './create-avatar-files';

export { AVATAR_DOWNLOAD_TIMEOUT_MS } from './create-avatar-download';
export { AVATAR_RETRY_DELAYS_MS } from './create-avatar-files';

export const {
  avatarFileUri,
  readAvatarFile,
  prepareAvatarFile,
  cancelAvatarDownloads,
  removeAvatarFile,
  removeFalseAvatar,
  pruneAvatarFiles,
  removeAvatarAccountFiles,
} = createAvatarFiles({ ...downloads, peekAvatarUri });
