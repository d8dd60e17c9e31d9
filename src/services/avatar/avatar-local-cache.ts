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
  // Looked up when called: `persist` belongs to a load cycle.
  getString: (key) => preferences.getString(key),
  setString: (key, text) => preferences.setString(key, text),
  remove: (key) => preferences.remove(key),
  serverTimeNow,
});
