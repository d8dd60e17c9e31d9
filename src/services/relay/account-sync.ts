import { AccountSyncNotice, AccountSyncScope } from '@/services/wire/gen/common-v1-message';

export const encodeBlockSyncNotice = (): Uint8Array =>
  encodeSyncNotice(AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS);

export const encodeMyGroupsSyncNotice = (): Uint8Array =>
  encodeSyncNotice(AccountSyncScope.ACCOUNT_SYNC_SCOPE_MY_GROUPS);

/**
 * The notice with which a device tells the user's other devices that it has just signed in. They
 * answer which server runs each of their meetings, so that nobody can lure the new device to a
 * false one.
 */
export const encodeArrivalNotice = (): Uint8Array =>
  AccountSyncNotice.encode({ scopes: [] }).finish();

/**
 * Reads which data the user has changed on another device. Fails for damaged input. The list may
 * name data that only newer apps know.
 */
export const decodeAccountSyncScopes = (bytes: Uint8Array): AccountSyncScope[] =>
  AccountSyncNotice.decode(bytes).scopes;

export const includesBlockSyncScope = (bytes: Uint8Array): boolean =>
  decodeAccountSyncScopes(bytes).includes(AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS);

/** A message that tells this user's other devices what to fetch again. */
export const encodeSyncNotice = (scope: AccountSyncScope): Uint8Array =>
  AccountSyncNotice.encode({ scopes: [scope] }).finish();
