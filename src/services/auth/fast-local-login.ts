import type { AccountEntry } from '@/services/account/account-list';

/**
 * Whether the user can continue with the keys that are still on this phone, after signing in with
 * the same Google account. Not allowed for the identity that is signed in, because its keys may be
 * damaged.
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
