import { appCore } from '@/core/app-core';
import type { MessageState } from '@/core/message-state';
import { clearAppLog } from '@/diagnostics/app-log';
import { markHydrateSub, timedHydrate } from '@/diagnostics/cold-start';
import { clearDiagLog } from '@/diagnostics/push-diag-log';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { groupSessionId } from '@/services/account/conv-prefs/conv-session-id';
import { clearGroupNotesInMemory, resumePendingGroupNotes } from '@/services/account/group-notes';
import { clearRemarkPdk } from '@/services/account/remark-key';
import {
  clearWalletIdentity,
  rememberWalletCreationChain,
  syncWalletCreationChain,
} from '@/services/account/wallet-identity';
import { resetAvatarDisplayCache } from '@/services/avatar/avatar-display-cache';
import type { ConversationTimeline } from '@/services/chat/conversation-timeline';
import { recallPeerCards } from '@/services/contacts/peer-profiles';
import * as deviceSession from '@/services/e2ee/device-session';
import { clearKeyDiagnostics } from '@/services/e2ee/key-diagnostics';
import {
  bindAnnouncementAccount,
  clearAnnouncementsInMemory,
} from '@/services/groups/announcements/announcement-state';
import { loadMyGroups } from '@/services/groups/device-store/group-dao';
import { clearGroupKeyRing } from '@/services/groups/keys/group-keyring';
import { clearGk, privacyLeaves } from '@/services/groups/privacy/privacy-gk';
import { clearPrivacyInviteVer } from '@/services/groups/privacy/privacy-invite-store';
import { clearCursorsForDid } from '@/services/relay/sync/pull-cursors';
import { forgetRoutes } from '@/services/store/swarm-lookup';
import type { AccountLifecycleDeps } from '@/state/account-session';
import {
  closeAccountDb,
  deleteAccountDb,
  hasAccountDb,
  withOtherAccountDb,
} from '@/state/db/account-db';
import { kvGet, kvRemove, kvSet, removeOwned, renewInstallDeviceId } from '@/state/persist';
import type { AccountDataPorts, createAccountDataLifecycle } from './account-data-lifecycle';

export interface AccountStores {
  accounts: typeof import('@/state/accounts');
  contacts: typeof import('@/state/contacts');
  convPrefs: typeof import('@/state/conv-prefs');
  groups: typeof import('@/state/groups');
  groupAvatars: typeof import('@/state/group-avatars');
  myProfile: typeof import('@/state/my-profile');
  twoFactor: typeof import('@/state/two-factor');
}

export function accountDataPorts(
  state: MessageState,
  { afterAccountLoaded }: Pick<ConversationTimeline, 'afterAccountLoaded'>,
  currentDid: () => Did,
  stores: AccountStores,
): AccountDataPorts {
  const { contacts, convPrefs, groups, groupAvatars, myProfile } = stores;
  return {
    messages: {
      ownerDid: () => state.ownerDid,
      isLoaded: state.isLoaded,
      load: (did) => state.requireCommand('loadChatForDid')(did),
      clear: () => state.clear(),
      stopOutbox: () => state.requireCommand('stopOutbox')(),
      resetSyncStatus: () => state.resetSyncStatus(),
      afterAccountLoaded,
    },
    groupAvatars: {
      load: (hex) => groupAvatars.loadGroupAvatarsForDid(hex),
      clearForDid: (hex) => groupAvatars.clearGroupAvatarsForDid(hex),
    },
    avatarDisplay: { clear: resetAvatarDisplayCache },
    contacts: {
      load(did) {
        contacts.loadContactsForDid(did);
        return recallPeerCards(did);
      },
      clear: () => contacts.clearContactsInMemory(),
      clearForDid(did) {
        contacts.clearContactsForDid(did);
        return contacts.discardUnsentChanges(did);
      },
    },
    groups: {
      async load(did) {
        bindAnnouncementAccount(did);
        await groups.loadGroupsForDid(did);
        if (currentDid() !== did) return;
        const ids = groups.allMyGroups().map(({ groupId }) => groupId);
        void resumePendingGroupNotes(did, ids);
      },
      isReady: () => groups.isMyGroupsReady(),
      clear() {
        clearGroupNotesInMemory();
        clearAnnouncementsInMemory();
        groups.clearGroupsInMemory();
      },
      clearForDid: (did) => groups.clearGroupsForDid(did),
      listForAccount: async (did) => (await withOtherAccountDb(did, loadMyGroups)) ?? [],
    },
    preferences: { clear: () => convPrefs.clearConvPrefsInMemory() },
    profile: {
      load: (did) => myProfile.loadMyProfileForDid(did),
      clearForDid: (did) => myProfile.clearMyProfileForDid(did),
    },
    database: { close: () => closeAccountDb() },
  };
}

/**
 * Connects the steps of signing in and out with everything that this device stores for an identity.
 */
export function accountLifecycleDeps(
  data: ReturnType<typeof createAccountDataLifecycle>,
  { accounts, twoFactor }: AccountStores,
): AccountLifecycleDeps {
  const accountsBut = (did: Did) =>
    accounts.listAccounts().filter((entry) => bodyOf(entry.did) !== bodyOf(did));

  /**
   * Removes the identity's cursors, which tell how far its messages were pulled. Also removes other
   * stored entries about conversations and groups that no other identity on this device takes part
   * in.
   */
  async function clearCursors(did: Did): Promise<void> {
    const kept: string[] = [];
    for (const other of accountsBut(did)) {
      const log = logFailure('[accounts] groups of another identity could not be read:');
      kept.push(...((await data.listGroupIds(other.did).catch(log)) ?? []).map(groupSessionId));
    }
    await clearCursorsForDid(did, kept);
  }

  return {
    ...data,
    kv: {
      get: kvGet,
      set: kvSet,
      remove: kvRemove,
    },
    accounts: {
      list: () => accounts.listAccounts(),
      upsert: (entry) => accounts.upsertAccount(entry),
      remove: (did) => accounts.removeAccount(did),
      firstOtherThan: (did) => accounts.firstOtherThan(did),
      hydrate: (signedIn) => accounts.hydrateAccounts(signedIn),
      flush: () => accounts.flushAccounts(),
    },
    deviceSession: {
      activate: deviceSession.activateDeviceSession,
      isMissing: deviceSession.isDeviceSessionMissing,
      activateLate: deviceSession.activateLate,
      deactivate: deviceSession.deactivateDeviceSession,
      suspend: deviceSession.suspendDeviceSessionForDid,
      clearForDid: deviceSession.clearDeviceSessionForDid,
    },
    push: {
      unbind: async (did) => (await loadPush()).unbindPushAccount(did),
      bind: async (did) => (await loadPush()).bindPushAccount(did),
      clearNotifications: async () =>
        (await import('@/services/push/notif-ledger')).notifLedger.clearAllNotifications(),
    },
    secrets: {
      clearRemarkPdk,
      clearWalletIdentity,
      clearTwoFactor: (did) => twoFactor.clearTwoFactor(did),
      clearPrivacyLeaves: (did) => privacyLeaves.clear(did),
      clearGroupKeyRing,
      clearGk,
      clearPrivacyInviteVer,
    },
    clearCursors,
    hasAccountDb,
    deleteAccountDb,
    removeAvatarFiles: async (did) => {
      const files = await import('@/services/avatar/avatar-files');
      await files.removeAvatarAccountFiles(bodyOf(did));
    },
    async removeMediaFiles(did) {
      (await import('@/services/media/video-transfer')).cancelVideoDownloads(did);
      await (await import('@/services/media/media-folders')).removeMediaFiles(did);
    },
    async removeEntries(did) {
      // This must come before `removeOwned`, which deletes the cursors, too. By them,
      // `clearCursors` recognises which other entries are about the identity's conversations.
      await clearCursors(did);
      // The logs show who wrote to whom. They are cleared completely, because they mix all
      // identities of this device.
      const logs = [clearDiagLog(), clearKeyDiagnostics(), clearAppLog()];
      await Promise.all([removeOwned(bodyOf(did)), forgetRoutes(), ...logs]);
      // The app can only forget all wallets at once, so they stay while another identity uses one.
      if (accountsBut(did).some(({ method }) => method === 'wallet')) return;
      await (await import('@/services/wallet/forget-wallets')).forgetWallets();
    },
    renewInstallation: renewInstallDeviceId,
    async endAppLock() {
      const lock = await import('@/services/app-lock/app-lock');
      if (lock.appLockConfig().enabled) await lock.disableAppLock();
    },
    async endServices() {
      const calls = await import('@/services/call/device-store/call-store');
      const meetings = await import('@/services/conference/invites/pending-conference-invites');
      // Messaging stops last: if this user hosts a group's meeting, a message tells the group that
      // the meeting is over.
      await Promise.all([calls.bindCallAccount(null), meetings.bindConferenceAccount(null)]);
      await appCore.messages.stopMessaging();
    },
    wallet: { syncCreationChain: syncWalletCreationChain, remember: rememberWalletCreationChain },
    telemetry: { timed: timedHydrate, markHydrateSub },
  };
}

const loadPush = () => import('@/services/push/registration/push-lifecycle');
