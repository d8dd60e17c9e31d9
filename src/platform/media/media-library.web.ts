import { chooseFiles, downloadFile, fileAt } from '@/platform/storage/browser-files';
import { addPickedFile } from '@/platform/storage/file-system.web';
import { measureMedia } from './measure-media';
import type * as Phones from './media-library';

const ACCEPT: Record<Phones.MediaKind, string> = { photo: 'image/*', video: 'video/*' };

interface Selected {
  file: File;
  asset: Phones.MediaAsset;
}

/** What the user last chose in the file dialog, in the place of a limited selection. */
let selection: Selected[] = [];
const watchers = new Set<() => void>();

export const LISTS_PICTURES: typeof Phones.LISTS_PICTURES = false;

/** All that there is. With less, a file dialog would open wherever pictures are about to be chosen. */
export const getMediaPermission: typeof Phones.getMediaPermission = async () => ({
  granted: true,
  canAskAgain: true,
  accessPrivileges: 'all',
});

export const requestMediaPermission = getMediaPermission;

export const canReselectMedia: typeof Phones.canReselectMedia = true;

export const reselectMedia: typeof Phones.reselectMedia = async (kinds) => {
  const accept = kinds.map((kind) => ACCEPT[kind]).join();
  const files = await chooseFiles({ accept, multiple: true });
  if (files.length === 0) return;
  selection = await Promise.all(files.map(select));
  for (const onChange of watchers) onChange();
};

async function select(file: File): Promise<Selected> {
  // Never revoked: screens may still show it after the next selection. It holds no copy.
  const uri = URL.createObjectURL(file);
  const asset = {
    id: uri,
    uri,
    mediaType: file.type.startsWith('video/') ? ('video' as const) : ('photo' as const),
    ...(await measureMedia(file)),
    creationTime: file.lastModified,
    modificationTime: file.lastModified,
  };
  return { file, asset };
}

export const watchMediaLibrary: typeof Phones.watchMediaLibrary = (onChange) => {
  const watcher = () => onChange();
  watchers.add(watcher);
  return () => {
    watchers.delete(watcher);
  };
};

export const queryMedia: typeof Phones.queryMedia = async ({ kinds, sortBy, first, after }) => {
  const found = selection
    .map(({ asset }) => asset)
    .filter(({ mediaType }) => kinds.includes(mediaType))
    .sort((a, b) => b[sortBy] - a[sortBy]);
  // An unknown cursor is at -1, so that the first page follows it.
  const start = found.findIndex(({ id }) => id === after) + 1;
  const assets = found.slice(start, start + first);
  return {
    assets,
    endCursor: assets.at(-1)?.id ?? null,
    hasNextPage: start + assets.length < found.length,
    totalCount: found.length,
  };
};

export const listMediaAlbums: typeof Phones.listMediaAlbums = async () => [];

export const mediaFileUri: typeof Phones.mediaFileUri = async (assetId) => {
  const selected = selection.find(({ asset }) => asset.id === assetId);
  if (!selected) throw new Error('The asset is no longer selected.');
  return addPickedFile(selected.file);
};

export const saveToMediaLibrary: typeof Phones.saveToMediaLibrary = async (uri) =>
  downloadFile(fileAt(uri));
