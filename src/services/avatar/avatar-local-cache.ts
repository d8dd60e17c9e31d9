import { serverTimeNow } from '@/core/server-time';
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
  // These functions are looked up only when they are used, because `persist` is part of an import
  // cycle.
  getString: (key) => preferences.getString(key),
  setString: (key, text) => preferences.setString(key, text),
  remove: (key) => preferences.remove(key),
  serverTimeNow,
});
