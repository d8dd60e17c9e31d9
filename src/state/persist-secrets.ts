import { markHydrateSub } from '@/diagnostics/cold-start';
import { addSyncMsIfActive } from '@/diagnostics/sync-timing';
import { secureStore, writesAllEntries } from '@/platform/storage/secure-store';
import { createMobileSecureStorage, type SecureMigration } from './mobile-secure-storage';
import { createOwnedEntries } from './owned-entries';
import { preferences } from './persist-kv';
import { createSealedTexts } from './sealed-texts';

/** Undefined, because all versions of the app have stored their secrets in the same place. */
export const secureMigration: SecureMigration | undefined = undefined;

const secrets = createMobileSecureStorage({
  store: secureStore,
  migration: secureMigration,
  hooks: {
    onFirstAccess: (ms) => markHydrateSub('secureFirst', ms),
    onRead: (ms) => addSyncMsIfActive('secureGet', ms),
  },
});

const { setSecret, removeSecret, removeOwned, isOfThisInstallation } = createOwnedEntries(
  preferences,
  secrets,
);

export { isOfThisInstallation, removeOwned };

export const secureStorage = { ...secrets, set: setSecret, remove: removeSecret };

/** The store for secrets that change with each message. */
export const messageSecrets = writesAllEntries
  ? createSealedTexts(preferences, secureStorage)
  : secureStorage;

export const {
  get: secureGet,
  set: secureSet,
  remove: secureRemove,
  resetMigrationMemo: __resetSecureMigrationMemo,
} = secureStorage;
