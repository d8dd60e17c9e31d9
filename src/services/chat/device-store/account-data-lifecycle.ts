import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';

export interface AccountDataPorts {
  messages: {
    ownerDid(): Did | null;
    isLoaded(): boolean;
    load(did: Did): Promise<void>;
    clear(): void;
    stopOutbox(): void;
    resetSyncStatus(): void;
    afterAccountLoaded(
      did: Did,
      chats: Promise<unknown>,
      groups: Promise<unknown>,
    ): Promise<unknown>;
  };
  /** Here and in `profile`, `load("")` clears the data in memory, because nobody is signed in. */
  groupAvatars: { load(hex: DidHex): unknown; clearForDid(hex: DidHex): unknown };
  avatarDisplay: { clear(): void };
  contacts: { load(did: Did): unknown; clear(): void; clearForDid(did: Did): unknown };
  groups: {
    load(did: Did): Promise<void>;
    isReady(): boolean;
    clear(): void;
    clearForDid(did: Did): void;
    /** Lists the groups of any identity on this device, not only of the current one. */
    listForAccount(did: Did): Promise<readonly { groupId: string }[]>;
  };
  preferences: { clear(): void };
  profile: { load(did: Did): unknown; clearForDid(did: Did): unknown };
  database: { close(): Promise<void> };
}

/**
 * Loads an identity's data into memory when it signs in, and clears the memory when it signs out or
 * is removed from this device.
 */
export function createAccountDataLifecycle(ports: AccountDataPorts) {
  const { messages, groupAvatars, avatarDisplay, contacts, groups } = ports;
  const { preferences, profile, database } = ports;
  let chatLoad: Promise<unknown> = Promise.resolve();
  let localLoad: Promise<unknown> = Promise.resolve();

  /**
   * Groups, contacts, settings and so on load at the same time. Each part ignores its result if the
   * identity has changed by then.
   */
  function load(did: Did): void {
    inBackground(groupAvatars.load(didHex(did)));
    inBackground(contacts.load(did));
    const groupsLoad = groups.load(did);
    const loads = [chatLoad, groupsLoad];
    localLoad = Promise.allSettled(loads).then(() => Promise.all(loads));
    // Callers of `localAccountDataLoad` receive the error. Without callers it must not count as
    // unhandled.
    localLoad.catch(() => {});
    inBackground(messages.afterAccountLoaded(did, chatLoad, groupsLoad));
    inBackground(profile.load(did));
  }

  function clearChats(): void {
    messages.stopOutbox();
    messages.clear();
  }

  return {
    chatOwnerDid: (): Did | null => messages.ownerDid(),
    localAccountDataLoad: (): Promise<unknown> => localLoad,

    /**
     * Loads the data of an identity that has signed in. Conversations that are already loaded stay
     * in memory.
     */
    loadAccountData(did: Did): void {
      if (did !== messages.ownerDid()) {
        // The texts that are being sent belong to the previous identity.
        messages.stopOutbox();
        chatLoad = messages.load(did);
      }
      load(did);
    },

    restoreAccountData(did: Did): void {
      chatLoad = messages.load(did);
      load(did);
    },

    /**
     * Waits until chats and groups are loaded. Returns false if `did` isn't the signed-in identity
     * then.
     */
    async waitForLocalAccountData(did: Did): Promise<boolean> {
      await localLoad;
      return messages.ownerDid() === did && messages.isLoaded() && groups.isReady();
    },

    resetSyncStatus: (): void => messages.resetSyncStatus(),
    stopOutbox: (): void => messages.stopOutbox(),

    /** Removes the identity's data from memory after signing out, and closes its database. */
    clearSessionState(): void {
      clearChats();
      inBackground(groupAvatars.load(''));
      avatarDisplay.clear();
      contacts.clear();
      groups.clear();
      preferences.clear();
      inBackground(profile.load(NOBODY));
      database.close().catch(logFailure('[account-data] closeAccountDb failed during logout', {}));
    },

    /**
     * Clears chats, settings and shown avatars from memory after the identity was revoked. The
     * caller removes everything else, including the database, which therefore stays open.
     */
    clearRevokedSessionState(): void {
      clearChats();
      preferences.clear();
      avatarDisplay.clear();
    },

    clearCurrentSessionState(): void {
      clearChats();
      preferences.clear();
    },

    clearAccountScopedMemory(did: Did): void {
      inBackground(groupAvatars.clearForDid(didHex(did)));
      inBackground(contacts.clearForDid(did));
      groups.clearForDid(did);
      inBackground(profile.clearForDid(did));
    },

    async listGroupIds(did: Did): Promise<string[]> {
      return (await groups.listForAccount(did)).map(({ groupId }) => groupId);
    },
  };
}

function inBackground(work: unknown): void {
  Promise.resolve(work).catch(logFailure('[account-data] 后台载入失败:'));
}
