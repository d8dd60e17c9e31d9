import { CodedError } from '@/lib/errors';
import type * as Phones from './media-library';

const NO_LIBRARY = 'There is no photo library without a phone.';

/** In Node, the app has no pictures except those in chats. */
export const LISTS_PICTURES: typeof Phones.LISTS_PICTURES = false;

export const getMediaPermission: typeof Phones.getMediaPermission = async () => ({
  granted: false,
  canAskAgain: false,
  accessPrivileges: 'none',
});
export const requestMediaPermission = getMediaPermission;
export const canReselectMedia: typeof Phones.canReselectMedia = false;
export const reselectMedia: typeof Phones.reselectMedia = async () => {};
export const takeChosenMedia: typeof Phones.takeChosenMedia = () => [];
export const watchMediaLibrary: typeof Phones.watchMediaLibrary = () => () => {};
export const listMediaAlbums: typeof Phones.listMediaAlbums = async () => [];

export const queryMedia: typeof Phones.queryMedia = async () => ({
  ...{ assets: [], endCursor: null, hasNextPage: false, totalCount: 0 },
});

export const mediaFileUri: typeof Phones.mediaFileUri = async () => {
  throw new CodedError('ENOENT', NO_LIBRARY);
};

export const saveToMediaLibrary: typeof Phones.saveToMediaLibrary = async () => {
  throw new CodedError('ERR_UNAVAILABLE', NO_LIBRARY);
};
