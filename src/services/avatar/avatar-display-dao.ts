import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { createAvatarDisplayDao } from './create-avatar-display-dao';

export const { loadAvatarDisplays, saveAvatarDisplay, avatarDisplayUsesRef } =
  createAvatarDisplayDao({
    // These functions are looked up only when they are used, because the database module is part of
    // an import cycle.
    dbWrite: (task) => dbWrite(task),
    getAccountDb: () => getAccountDb(),
  });
