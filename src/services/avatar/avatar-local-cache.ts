import { serverTimeNow } from '@/core/server-clock';
import { preferences } from '@/state/persist';
import { createAvatarLocalCache } from './create-avatar-local-cache';

export const {
  readOwnAvatar,
  saveOwnAvatar,
  rememberOwnAvatar,
  readLastOwnAvatar,
  forgetLastOwnAvatar,
  removeOwnAvatarCache,
} = createAvatarLocalCache({
  ...preferences,
  serverTimeNow,
});
