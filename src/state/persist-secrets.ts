import { markHydrateSub } from '@/diagnostics/cold-start';
import { addSyncMsIfActive } from '@/diagnostics/sync-timing';
import { secureStore, writesAllEntries } from '@/platform/storage/secure-store';
import { createCopiedSecrets, withCopiesApart } from './copied-secrets';
import { createMobileSecureStorage, type SecureMigration } from './mobile-secure-storage';
import { createOwnedEntries } from './owned-entries';
import { preferences } from './persist-kv';
import { createSealedTexts } from './sealed-texts';

/** Undefined, because all versions of the app have stored their secrets in the same place. */
export const secureMigration: SecureMigration | undefined = undefined;

const secrets = createMobileSecureStorage({
  store: secureStore && withCopiesApart(secureStore),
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

/** The store for secrets that nothing could replace. It keeps copies, as Android may lose one. */
export const vitalSecrets = writesAllEntries
  ? createCopiedSecrets({
      texts: preferences,
      secrets: secureStorage,
      isStored: isOfThisInstallation,
      checkKeyStore,
    })
  : secureStorage;

/** The store for secrets that change with each message. */
export const messageSecrets = writesAllEntries
  ? createSealedTexts(preferences, secureStorage, vitalSecrets)
  : secureStorage;

export const {
  get: secureGet,
  set: secureSet,
  remove: secureRemove,
  resetMigrationMemo: __resetSecureMigrationMemo,
} = secureStorage;

/** Fails while the phone's key store does. */
async function checkKeyStore(): Promise<void> {
  const place = { service: 'check' };
  await secureStore?.setItem('check', 'works', place);
  if ((await secureStore?.getItem('check', place)) !== 'works')
    throw new Error('The key store fails.');
}
