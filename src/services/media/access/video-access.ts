import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import { identityContext } from '@/state/identity-context';
import { createVideoAccess } from './create-video-access';

const access = createVideoAccess(identityContext);

messageStateOf(appCore).bindCommands(access);

export const {
  readableVideoUri,
  cachedVideoUri,
  invalidateVideoCache,
  resolveVideoUri,
  resolveVideoCover,
  resolveAlbumVideoCover,
  pruneAlbumCovers,
} = access;
