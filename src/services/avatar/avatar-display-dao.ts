import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { createAvatarDisplayDao } from './create-avatar-display-dao';

export const { loadAvatarDisplays, saveAvatarDisplay, avatarDisplayUsesRef } =
  createAvatarDisplayDao({ dbWrite, getAccountDb });
