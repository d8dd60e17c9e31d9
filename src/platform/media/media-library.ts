import * as MediaLibrary from 'expo-media-library/legacy';
import { Platform } from 'react-native';

export type MediaKind = 'photo' | 'video';

export interface MediaAccess {
  kinds: MediaKind[];
  /** Enough for `saveToMediaLibrary`. */
  writeOnly: boolean;
}

export interface MediaPermission {
  granted: boolean;
  canAskAgain: boolean;
  /** "limited": only what the user selected. So it always is in the browser. */
  accessPrivileges: 'all' | 'limited' | 'none';
}

export interface MediaAsset {
  id: string;
  /** Can be shown, but need not be a file: see `mediaFileUri`. */
  uri: string;
  mediaType: MediaKind;
  width: number;
  height: number;
  /** Seconds. */
  duration: number;
  /** Milliseconds. */
  creationTime: number;
  modificationTime: number;
}

export interface MediaQuery {
  kinds: MediaKind[];
  /** Newest first. */
  sortBy: 'creationTime' | 'modificationTime';
  first: number;
  /** `endCursor` of the page before. */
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
  /** "smartAlbum": made by the system. */
  type: 'album' | 'smartAlbum';
}

/** Whether pictures are listed before somebody has chosen them. In the browser a dialog comes first. */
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

/** Whether the user can change a limited selection. In the browser yes: it opens the file dialog. */
export const canReselectMedia =
  Platform.OS === 'ios' || Number(Platform.Version) >= FIRST_ANDROID_WITH_SELECTIONS;

export const reselectMedia = (kinds: MediaKind[]): Promise<void> =>
  MediaLibrary.presentPermissionsPickerAsync(kinds);

/** Files that were chosen since it was last asked. Phones only widen what may be seen. */
export const takeChosenMedia = (): MediaAsset[] => [];

/** Gives the function that stops watching. */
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

/** Android puts "file://" before the bare path, which the file system refuses for a mere space. */
const addressOf = (uri: string) => uri.replace(/(?<=\/)[^/]+/g, (name) => encodeURIComponent(name));

export async function listMediaAlbums(options: { smartAlbums: boolean }): Promise<MediaAlbum[]> {
  const albums = await MediaLibrary.getAlbumsAsync({ includeSmartAlbums: options.smartAlbums });
  return albums.map(({ id, title, type }) => ({
    id,
    title,
    type: type === 'smartAlbum' ? 'smartAlbum' : 'album',
  }));
}

/** For reading. Fails when the asset is gone or no longer among those allowed. */
export async function mediaFileUri(assetId: string): Promise<string | null> {
  // For its details Android wants the permission to know where a picture was taken.
  if (Platform.OS === 'android') return MediaLibrary.getAssetContentUriAsync(assetId);
  const { Asset, MediaType } = await import('expo-media-library');
  const asset = new Asset(`ph://${assetId}`);
  // The older way would copy the film of each Live Photo, after fetching it from the cloud. For videos
  // the newer one gives what has been cut away, too.
  if ((await asset.getMediaType()) === MediaType.IMAGE) return asset.getUri();
  return (await MediaLibrary.getAssetInfoAsync(assetId)).localUri ?? null;
}

/** In the browser a download. */
export const saveToMediaLibrary = (uri: string): Promise<void> =>
  MediaLibrary.saveToLibraryAsync(uri);
