import * as downloads from './avatar-download';
import { peekAvatarUri } from './avatar-media';
import { createAvatarFiles } from './create-avatar-files';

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
