import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { IdentityContext } from '@/state/identity-context';

type AuthSnapshot = IdentityContext['authSnapshot'];

/** Whether the groups and chats in memory belong to this identity. */
export function isSignedIn(authSnapshot: AuthSnapshot, did: Did): boolean {
  const { loggedIn, did: current } = authSnapshot();
  return loggedIn && bodyOf(current) === bodyOf(did);
}

/**
 * Fails if `did` isn't signed in any more. Call this after each `await`, so that this identity's
 * groups never appear under another identity.
 */
export function checkSignedIn(authSnapshot: AuthSnapshot, did: Did): void {
  if (!isSignedIn(authSnapshot, did)) throw new CodedError('ERR_STALE_SESSION');
}

/** Waits for `work`, and fails if the user has signed out or switched the identity meanwhile. */
export async function whileSignedIn<T>(authSnapshot: AuthSnapshot, work: Promise<T>): Promise<T> {
  const { did } = authSnapshot();
  const result = await work;
  checkSignedIn(authSnapshot, did);
  return result;
}
