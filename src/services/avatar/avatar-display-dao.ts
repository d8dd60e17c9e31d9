import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { createAvatarDisplayDao } from './create-avatar-display-dao';

export const { loadAvatarDisplays, saveAvatarDisplay, avatarDisplayUsesRef } =
  createAvatarDisplayDao({
    // Looked up when called: the database belongs to a load cycle.
    dbWrite: (task) => dbWrite(task),
    getAccountDb: () => getAccountDb(),
  });
