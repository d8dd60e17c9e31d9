import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { OWN_COPY_FOLDERS } from './local-video';

const CACHES = [
  'images-v1',
  'received-video-v1',
  'files-v1',
  'file-shares-v1',
  'voice-notes-v1',
] as const;

/**
 * Folders with files that previews create, such as unpacked archives and decrypted documents. They
 * remain if the app is killed.
 */
const PREVIEW_FOLDERS = [
  'document-preview-v1',
  'office-preview-v1',
  'video-preview-v1',
  'zip-preview-v1',
];

/** Covers of the videos in the phone's library. They can always be made again. */
const LIBRARY_COVERS = 'album-video-covers-v1';

/**
 * The cache folders for recordings, copies of chosen files, and pictures that the app has drawn.
 * The app has to delete these files itself.
 */
export const CHOSEN_FOLDERS = [
  'Audio',
  'Camera',
  'DocumentPicker',
  'ExpoAudio',
  'ImageManipulator',
  'ImagePicker',
  'MediaLibrary',
];

/**
 * Deletes a file if it is in one of the `CHOSEN_FOLDERS`. To be called as soon as it isn't needed,
 * because a video can fill the disk.
 */
export function removeChosenCopy(uri: string): void {
  if (!CHOSEN_FOLDERS.some((name) => uri.startsWith(`${fileSystem.cacheFolder}${name}/`))) return;
  try {
    fileSystem.remove(uri);
  } catch (error) {
    logFailure('[media] 清理选择器副本失败:')(error);
  }
}

/**
 * The path of a decrypted copy. `key` is its path within the cache, and begins with a folder for
 * the identity.
 */
export const cachedCopy = (cache: (typeof CACHES)[number], key: string): string =>
  `${fileSystem.cacheFolder}${cache}/${key}`;

export async function removeMediaFiles(owner: Did): Promise<void> {
  const own = `${bodyOf(canonicalDid(owner))}/`;
  for (const cache of CACHES) fileSystem.remove(cachedCopy(cache, own));
  // It is unknown which identity the files in these folders belong to, so removing any identity
  // deletes them all.
  for (const folder of [...PREVIEW_FOLDERS, ...CHOSEN_FOLDERS, LIBRARY_COVERS]) {
    fileSystem.remove(`${fileSystem.cacheFolder}${folder}/`);
  }
  for (const folder of [...Object.values(OWN_COPY_FOLDERS), 'video-transfer-v1/']) {
    fileSystem.remove(`${fileSystem.documentFolder}${folder}${encodeURIComponent(owner)}/`);
  }
}
