import { AccountSyncNotice, AccountSyncScope } from '@/services/wire/gen/common-v1-message';

export const encodeBlockSyncNotice = (): Uint8Array =>
  encodeSyncNotice(AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS);

export const encodeMyGroupsSyncNotice = (): Uint8Array =>
  encodeSyncNotice(AccountSyncScope.ACCOUNT_SYNC_SCOPE_MY_GROUPS);

/**
 * A notice from a device that has just signed in. It names nothing to fetch again, but the others
 * answer with the servers of their meetings.
 */
export const encodeArrivalNotice = (): Uint8Array =>
  AccountSyncNotice.encode({ scopes: [] }).finish();

/** Fails for damaged input. Newer devices may name scopes that this one doesn't know. */
export const decodeAccountSyncScopes = (bytes: Uint8Array): AccountSyncScope[] =>
  AccountSyncNotice.decode(bytes).scopes;

export const includesBlockSyncScope = (bytes: Uint8Array): boolean =>
  decodeAccountSyncScopes(bytes).includes(AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS);

/** A message that tells the own other devices what to fetch again. */
export const encodeSyncNotice = (scope: AccountSyncScope): Uint8Array =>
  AccountSyncNotice.encode({ scopes: [scope] }).finish();
