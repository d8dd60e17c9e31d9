import type { AccountEntry } from '@/services/account/account-list';

/**
 * Whether somebody who shows that they own this Google account may go on with the keys that are
 * still on the phone. Never for the identity that is signed in: its keys may be what is broken.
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
