import * as MediaLibrary from 'expo-media-library/legacy';
import { Platform } from 'react-native';
import { createSharedRuns } from '@/lib/shared-runs';
import { fileSystem } from '@/platform/storage/file-system';

export type MediaKind = 'photo' | 'video';

export interface MediaAccess {
  kinds: MediaKind[];
  /** Whether to ask only for the permission that `saveToMediaLibrary` needs. */
  writeOnly: boolean;
}

export interface MediaPermission {
  granted: boolean;
  canAskAgain: boolean;
  /** "limited" means that only the pictures that the user has selected are visible. */
  accessPrivileges: 'all' | 'limited' | 'none';
}

export interface MediaAsset {
  id: string;
  /** Can be shown in an image view, but isn't always a file: see `mediaFileUri`. */
  uri: string;
  mediaType: MediaKind;
  width: number;
  height: number;
  /** In seconds. */
  duration: number;
  /** In milliseconds. */
  creationTime: number;
  modificationTime: number;
}

export interface MediaQuery {
  kinds: MediaKind[];
  /** Newest first. */
  sortBy: 'creationTime' | 'modificationTime';
  first: number;
  /** The `endCursor` of the previous page. */
  after?: string;
  albumId?: string;
}

export interface MediaPage {
  assets: MediaAsset[];
  endCursor: string | null;
  hasNextPage: boolean;
  totalCount: number;
}

export interface MediaAlbum {
  id: string;
  title: string;
  /** A "smartAlbum" was created by the system. */
  type: 'album' | 'smartAlbum';
}

/**
 * Whether the app can list pictures before the user has chosen any. In the browser a file dialog
 * has to come first.
 */
export const LISTS_PICTURES: boolean = true;

export const getMediaPermission = async ({
  writeOnly,
  kinds,
}: MediaAccess): Promise<MediaPermission> =>
  mediaPermission(await MediaLibrary.getPermissionsAsync(writeOnly, kinds));

export const requestMediaPermission = async ({
  writeOnly,
  kinds,
}: MediaAccess): Promise<MediaPermission> =>
  mediaPermission(await MediaLibrary.requestPermissionsAsync(writeOnly, kinds));

const mediaPermission = ({
  granted,
  canAskAgain,
  accessPrivileges = granted ? 'all' : 'none',
}: MediaLibrary.PermissionResponse): MediaPermission => ({
  granted,
  canAskAgain,
  accessPrivileges,
});

const FIRST_ANDROID_WITH_SELECTIONS = 34;

/**
 * Whether the user can change which pictures the app may see. Also true in the browser, where
 * `reselectMedia` opens the file dialog.
 */
export const canReselectMedia =
  Platform.OS === 'ios' || Number(Platform.Version) >= FIRST_ANDROID_WITH_SELECTIONS;

export const reselectMedia = (kinds: MediaKind[]): Promise<void> =>
  MediaLibrary.presentPermissionsPickerAsync(kinds);

/**
 * Returns the files that the user has chosen since this function was last called. Always empty on
 * phones, where the user only chooses which pictures the app may see.
 */
export const takeChosenMedia = (): MediaAsset[] => [];

/** Returns the function that stops watching. */
export function watchMediaLibrary(onChange: () => void): () => void {
  const subscription = MediaLibrary.addListener(() => onChange());
  return () => subscription.remove();
}

export async function queryMedia(query: MediaQuery): Promise<MediaPage> {
  const { kinds, sortBy, first, after, albumId } = query;
  const { assets, endCursor, hasNextPage, totalCount } = await MediaLibrary.getAssetsAsync({
    mediaType: kinds,
    sortBy: [[sortBy, false]],
    first,
    after,
    album: albumId,
  });
  return { assets: assets.map(mediaAsset), endCursor: endCursor || null, hasNextPage, totalCount };
}

function mediaAsset(asset: MediaLibrary.Asset): MediaAsset {
  const { id, uri, mediaType, width, height, duration, creationTime, modificationTime } = asset;
  return {
    id,
    uri: Platform.OS === 'android' ? addressOf(uri) : uri,
    mediaType: mediaType === 'video' ? 'video' : 'photo',
    width,
    height,
    duration,
    creationTime,
    modificationTime,
  };
}

/**
 * Encodes the path in a file's address. Android doesn't, and the file system rejects addresses that
 * contain a space.
 */
const addressOf = (uri: string) => uri.replace(/(?<=\/)[^/]+/g, (name) => encodeURIComponent(name));

export async function listMediaAlbums(options: { smartAlbums: boolean }): Promise<MediaAlbum[]> {
  const albums = await MediaLibrary.getAlbumsAsync({ includeSmartAlbums: options.smartAlbums });
  return albums.map(({ id, title, type }) => ({
    id,
    title,
    type: type === 'smartAlbum' ? 'smartAlbum' : 'album',
  }));
}

/**
 * An address from which the photo or video can be read. If iOS can't load it, for example from
 * iCloud, returns null for a video and rejects for a photo. Also rejects if it was deleted or is no
 * longer visible to the app.
 */
export async function mediaFileUri(assetId: string): Promise<string | null> {
  // `getAssetInfoAsync` would need the permission to read where a picture was taken.
  if (Platform.OS === 'android') return MediaLibrary.getAssetContentUriAsync(assetId);
  const { Asset, MediaType } = await import('expo-media-library');
  const asset = new Asset(`ph://${assetId}`);
  // `getAssetInfoAsync` would download and copy the film of each Live Photo. For videos it is still
  // needed, as `getUri` ignores how the user has trimmed them.
  const uri =
    (await asset.getMediaType()) === MediaType.IMAGE
      ? await asset.getUri()
      : (await MediaLibrary.getAssetInfoAsync(assetId)).localUri;
  if (!uri || isReadable(uri)) return uri ?? null;
  // The copy's name also tells when the photo was changed, because its ID stays the same if the user
  // crops it.
  const edition = `${assetId}-${await asset.getModificationTime()}`.replace(/\W/g, '-');
  const [extension = ''] = /\.\w+(?=#|$)/.exec(uri) ?? [];
  return copies.run(edition, () => copyOf(assetId, edition + extension));
}

function isReadable(uri: string): boolean {
  try {
    fileSystem.open(uri, 'read').close();
    return true;
  } catch {
    return false;
  }
}

const copies = createSharedRuns<string>();

/**
 * Copies a photo or video into the cache folder. Since iOS 18, an app can't always open the files of
 * the library by their addresses, even if the user lets it see everything.
 */
async function copyOf(assetId: string, name: string): Promise<string> {
  const folder = `${fileSystem.cacheFolder}MediaLibrary/`;
  const copy = folder + name;
  if (fileSystem.info(copy)) return copy;
  fileSystem.makeFolder(folder);
  const { copyAsync } = await import('expo-file-system/legacy');
  try {
    await copyAsync({ from: `ph://${assetId}`, to: copy });
  } catch (error) {
    fileSystem.remove(copy);
    throw error;
  }
  return copy;
}

/** In the browser this is a download. */
export const saveToMediaLibrary = (uri: string): Promise<void> =>
  MediaLibrary.saveToLibraryAsync(uri);
