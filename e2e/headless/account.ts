/**
 * Signs identities in and out until `state/chats` does. What an identity has is loaded and fetched
 * here as the account runtime will do it, without chats, groups and push.
 */

import { markHydrateSub, timedHydrate } from '@/diagnostics/cold-start';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { clearRemarkPdk } from '@/services/account/remark-key';
import * as wallet from '@/services/account/wallet-identity';
import { removeAvatarAccountFiles } from '@/services/avatar/avatar-files';
import { refreshContactsFromStore } from '@/services/contacts/contacts-sync';
import * as devices from '@/services/e2ee/device-session';
import { clearCursorsForDid } from '@/services/relay/sync/pull-cursors';
import * as accounts from '@/state/accounts';
import * as contacts from '@/state/contacts';
import { clearConvPrefsInMemory, loadConvPrefsForDid, syncConvPrefs } from '@/state/conv-prefs';
import { closeAccountDb, deleteAccountDb } from '@/state/db/account-db';
import { createAccountLifecycle, identityContext } from '@/state/identity';
import * as profile from '@/state/my-profile';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { hydratePrivacyPrefs } from '@/state/privacy-prefs';
import { clearTwoFactor } from '@/state/two-factor';

let owner: Did | null = null;
let loaded: Promise<unknown> = Promise.resolve();

function load(did: Did): void {
  owner = did;
  contacts.loadContactsForDid(did);
  profile.loadMyProfileForDid(didHex(did));
  loaded = loadConvPrefsForDid(did);
  loaded.then(refresh).catch(logFailure('[account] refresh failed:'));
}

/** Sends what the servers don't have yet, and gets what other devices have changed. */
export async function refresh(): Promise<void> {
  if (!owner) return;
  await Promise.all([
    refreshContactsFromStore(owner),
    profile.hydrateMyProfileFromServer(owner),
    hydratePrivacyPrefs(owner),
    syncConvPrefs(),
  ]);
}

function clear(): void {
  owner = null;
  clearConvPrefsInMemory();
}

const nothing = async () => {};

export const {
  login,
  hydrateAuth,
  signOutCurrentIdentity,
  signOutRemovedDevice,
  signOutRevokedAccount,
  revokeIdentityAndSwitch,
} = createAccountLifecycle(identityContext, {
  kv: { get: kvGet, set: kvSet, remove: kvRemove },
  accounts: {
    list: accounts.listAccounts,
    upsert: accounts.upsertAccount,
    remove: accounts.removeAccount,
    firstOtherThan: accounts.firstOtherThan,
    hydrate: accounts.hydrateAccounts,
    flush: accounts.flushAccounts,
  },
  deviceSession: {
    activate: devices.activateDeviceSession,
    deactivate: devices.deactivateDeviceSession,
    suspend: devices.suspendDeviceSessionForDid,
    clearForDid: devices.clearDeviceSessionForDid,
  },
  push: { unbind: async () => 'done', bind: nothing, clearNotifications: nothing },
  secrets: {
    clearRemarkPdk,
    clearWalletIdentity: wallet.clearWalletIdentity,
    clearTwoFactor,
    clearPrivacyLeaves: nothing,
    clearGroupKeyRing: nothing,
    clearGk: nothing,
    clearPrivacyInviteVer: nothing,
  },
  clearCursors: clearCursorsForDid,
  deleteAccountDb,
  removeAvatarFiles: async (did) => removeAvatarAccountFiles(didHex(did).toLowerCase()),
  wallet: {
    syncCreationChain: wallet.syncWalletCreationChain,
    remember: wallet.rememberWalletCreationChain,
  },
  telemetry: { timed: timedHydrate, markHydrateSub },

  chatOwnerDid: () => owner,
  localAccountDataLoad: () => loaded,
  loadAccountData: load,
  restoreAccountData: load,
  resetSyncStatus() {},
  clearSessionState() {
    clear();
    contacts.clearContactsInMemory();
    profile.loadMyProfileForDid('');
    closeAccountDb().catch(logFailure('[account] the database was not closed:'));
  },
  clearRevokedSessionState: clear,
  clearCurrentSessionState: clear,
  stopOutbox() {},
  clearAccountScopedMemory(did) {
    contacts.clearContactsForDid(did);
    profile.clearMyProfileForDid(didHex(did));
  },
  listGroupIds: async () => [],
});
