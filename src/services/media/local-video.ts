import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { ServiceError } from '@/services/http/service-error';
import { readableImageUri } from './media-reader';
import { placeFile } from './place-file';

// Messages store the paths of the app's own copies relative to the documents folder, because that
// folder moves when the app is updated.

/**
 * Folders with copies of the media that are being sent. `media` has one folder for each message. A
 * video that is sent alone lies in `video` and stays there, so that the sender can play it.
 */
export const OWN_COPY_FOLDERS = { media: 'pending-media/', video: 'pending-video/' };

/** Whose copies they are. "local" if nobody is signed in. */
export type MediaOwner = Did | 'local';

const OWN_COPY = /^pending-(media|video)\//;
const LEADS_OUT = /(^|\/)(\.|%2e){2}(\/|$)/i;

/**
 * Adds the documents folder to the path of a copy that the app has made. Any other address stays
 * unchanged.
 */
export function resolveLocalVideo(uri: string): string {
  if (!OWN_COPY.test(uri)) return uri;
  if (LEADS_OUT.test(uri)) throw new CodedError('ERR_VIDEO_PATH');
  return fileSystem.documentFolder + uri;
}

export const readableLocalVideo = (uri: string): string | null =>
  readableImageUri(resolveLocalVideo(uri));

export const withoutDocumentFolder = (uri: string): string =>
  uri.startsWith(fileSystem.documentFolder) ? uri.slice(fileSystem.documentFolder.length) : uri;

/**
 * Copies a video before it is sent, unless the app has already copied it. Returns the copy's path
 * relative to the documents folder.
 */
export async function retainLocalVideo(
  owner: MediaOwner,
  id: string,
  uri: string,
): Promise<string> {
  const source = readableLocalVideo(uri);
  if (!source) throw new CodedError('ERR_VIDEO_LOCAL_MISSING');
  const own = withoutDocumentFolder(source);
  if (OWN_COPY.test(own)) return own;

  const folder = `${OWN_COPY_FOLDERS.video}${encodeURIComponent(owner)}/`;
  const copy = `${folder}${encodeURIComponent(id)}.${videoExtensionOf(uri)}`;
  await copySource(source, resolveLocalVideo(copy));
  return copy;
}

/**
 * Copies a file completely or not at all. The copy is there after a restart, even if the app ends
 * as soon as this resolves.
 */
export async function copySource(source: string, target: string): Promise<void> {
  const incomplete = () => {
    const code = 'MEDIA_SOURCE_COPY_INCOMPLETE';
    return new ServiceError(code, code);
  };
  const info = fileSystem.info(source);
  if (!info || info.isDirectory) throw incomplete();
  await placeFile({
    target,
    size: info.size,
    fill: (staging) => fileSystem.copy(source, staging),
    unfinished: incomplete,
    unreadable: incomplete,
    onCleanupFailure: logFailure('[pending-media] 清理副本失败:'),
  });
  await fileSystem.whenKept();
}

const videoExtensionOf = (uri: string): string =>
  /\.(mp4|mov|m4v|webm|3gp)(?:[?#].*)?$/i.exec(uri)?.[1]?.toLowerCase() ?? 'mp4';
