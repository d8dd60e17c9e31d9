import { useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-time';
import { createMyProfile } from '@/services/account/my-profile';
import * as server from '@/services/account/profile-service';
import { rememberOwnAvatar } from '@/services/avatar/avatar-local-cache';
import { clearOwnAvatarDisplay } from '@/services/avatar/avatar-media';
import { kvGet, kvRemove, kvSet } from './persist';

export { uploadAvatar } from '@/services/avatar/avatar-media';

export const {
  subscribe,
  profileSnapshot,
  loadMyProfileForDid,
  setMyNickname,
  setMyAvatarRef,
  setMyUsername,
  hydrateMyProfileFromServer,
  profileOf,
  clearMyProfileForDid,
} = createMyProfile({
  ...server,
  // `persist` is part of an import cycle, so its functions can only be looked up when called.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  kvRemove: (key) => kvRemove(key),
  serverTimeNow,
  clearOwnAvatarDisplay,
  rememberOwnAvatar,
});

export const useMyProfile = () => useSyncExternalStore(subscribe, profileSnapshot);
