import { useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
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
  kvGet,
  kvSet,
  kvRemove,
  serverTimeNow,
  clearOwnAvatarDisplay,
  rememberOwnAvatar,
});

export const useMyProfile = () => useSyncExternalStore(subscribe, profileSnapshot);
