import { chooseFiles, downloadFile, fileAt } from '@/platform/storage/browser-files';
import { addPickedFile, fileSystem } from '@/platform/storage/file-system.web';
import { measureMedia } from './measure-media';
import type * as Phones from './media-library';

const ACCEPT: Record<Phones.MediaKind, string> = { photo: 'image/*', video: 'video/*' };

interface Selected {
  file: File;
  asset: Phones.MediaAsset;
}

/**
 * The files that the user has chosen in the file dialog, the last choice first. They are gone after
 * a reload.
 */
let library: Selected[] = [];
let chosen: Phones.MediaAsset[] = [];
const watchers = new Set<() => void>();

export const LISTS_PICTURES: typeof Phones.LISTS_PICTURES = false;

/**
 * Always reports full access. If it reported limited access, the app would open a file dialog by
 * itself wherever pictures can be chosen.
 */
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
  const selected = await Promise.all(files.map(select));
  const added = selected.filter((entry) => !library.includes(entry));
  library = [...added.sort((a, b) => b.file.lastModified - a.file.lastModified), ...library];
  chosen.push(...selected.map(({ asset }) => asset));
  for (const onChange of watchers) onChange();
};

async function select(file: File): Promise<Selected> {
  const known = readable().find((entry) => isSame(entry.file, file));
  if (known) return known;
  const uri = addPickedFile(file);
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

const readable = () => library.filter(({ asset }) => fileSystem.info(asset.uri));

const isSame = (a: File, b: File) =>
  a.name === b.name && a.size === b.size && a.lastModified === b.lastModified;

/**
 * False for pictures and videos without a size, which chats refuse. They would be empty places in
 * the list. `takeChosenMedia` returns them all the same, so that the user is told why they are
 * missing.
 */
const isVisible = ({ width }: Phones.MediaAsset) => width > 0;

export const takeChosenMedia: typeof Phones.takeChosenMedia = () => {
  const taken = chosen.filter(({ uri }) => fileSystem.info(uri));
  chosen = [];
  return taken;
};

export const watchMediaLibrary: typeof Phones.watchMediaLibrary = (onChange) => {
  const watcher = () => onChange();
  watchers.add(watcher);
  return () => {
    watchers.delete(watcher);
  };
};

export const queryMedia: typeof Phones.queryMedia = async ({ kinds, first, after }) => {
  const found = readable()
    .map(({ asset }) => asset)
    .filter((asset) => kinds.includes(asset.mediaType) && isVisible(asset));
  // For an unknown cursor `findIndex` gives -1, so the first page follows.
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
  if (!fileSystem.info(assetId)) throw new Error('The file was forgotten.');
  return assetId;
};

export const saveToMediaLibrary: typeof Phones.saveToMediaLibrary = async (uri) =>
  downloadFile(fileAt(uri));
