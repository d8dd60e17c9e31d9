import type { AccountEntry } from '@/services/account/account-list';

/**
 * Whether a user who signs in with Google can go on using the keys that this phone still has for
 * their identity. If that identity is already signed in, it gets new keys instead, because the old
 * ones may be damaged.
 */
export const canFastLocalLogin = (
  local: Pick<AccountEntry, 'did' | 'method' | 'owner'> | null | undefined,
  email: string | undefined,
  hasSession: boolean,
  isSignedIn = false,
): boolean =>
  !!local?.did &&
  local.method === 'google' &&
  !!email &&
  local.owner === email &&
  hasSession &&
  !isSignedIn;
