import type * as Phones from './media-album-order';

export const getNativeAlbumOrder: typeof Phones.getNativeAlbumOrder = async () => null;

export const mediaAlbumPlatform: typeof Phones.mediaAlbumPlatform = 'android';
