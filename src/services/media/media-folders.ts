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

/** What previews unpack and unlock. An app that is killed leaves it. */
const PREVIEW_FOLDERS = [
  'document-preview-v1',
  'office-preview-v1',
  'video-preview-v1',
  'zip-preview-v1',
];

/** First pictures of the films in the phone's library. They are made again as somebody looks there. */
const LIBRARY_COVERS = 'album-video-covers-v1';

/** Where phones put recordings, and copies of what is chosen. They never remove any. */
export const CHOSEN_FOLDERS = [
  'Audio',
  'Camera',
  'DocumentPicker',
  'ExpoAudio',
  'ImageManipulator',
  'ImagePicker',
];

/** What a phone's picker copied, as soon as nobody needs it: a film may take all the space there is. */
export function removeChosenCopy(uri: string): void {
  if (!CHOSEN_FOLDERS.some((name) => uri.startsWith(`${fileSystem.cacheFolder}${name}/`))) return;
  try {
    fileSystem.remove(uri);
  } catch (error) {
    logFailure('[media] 清理选择器副本失败:')(error);
  }
}

/** A decrypted copy. Keys begin with the folder of their identity. */
export const cachedCopy = (cache: (typeof CACHES)[number], key: string): string =>
  `${fileSystem.cacheFolder}${cache}/${key}`;

/** Everything readable that an identity leaves on this device. */
export async function removeMediaFiles(owner: Did): Promise<void> {
  const own = `${bodyOf(canonicalDid(owner))}/`;
  for (const cache of CACHES) fileSystem.remove(cachedCopy(cache, own));
  // Nobody can tell whose these are.
  for (const folder of [...PREVIEW_FOLDERS, ...CHOSEN_FOLDERS, LIBRARY_COVERS]) {
    fileSystem.remove(`${fileSystem.cacheFolder}${folder}/`);
  }
  for (const folder of [...Object.values(OWN_COPY_FOLDERS), 'video-transfer-v1/']) {
    fileSystem.remove(`${fileSystem.documentFolder}${folder}${encodeURIComponent(owner)}/`);
  }
}
