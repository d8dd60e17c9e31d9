import { bodyOf, type Did } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import { AUTH_ID_KEY, AUTH_SESSION_KEY } from '@/services/account/auth-keys';

/** Who is signed in, read from storage, because a push can start the app. */
export interface AccountFacts {
  loggedIn: boolean;
  activeDid: Did | null;
}

export type PushDeliveryStance = 'logged-out' | 'other-identity' | 'deliver' | 'unknown';

/** Whether a push for `target` is meant for the signed-in user. */
export function pushDeliveryStance(facts: AccountFacts, target: Did | null): PushDeliveryStance {
  if (!facts.loggedIn) return 'logged-out';
  const [active, wanted] = [facts.activeDid, target].map((did) => bodyOf(did ?? ''));
  if (!active || !wanted) return 'unknown';
  return active === wanted ? 'deliver' : 'other-identity';
}

export const mayPresentPush = (stance: PushDeliveryStance): boolean =>
  stance === 'deliver' || stance === 'unknown';

/**
 * Reads who is signed in. If storage can't be read, somebody counts as signed in, because a call
 * that rings needlessly is better than a missed one.
 */
export async function readAccountFacts(kv: {
  get(key: string): Promise<unknown>;
}): Promise<AccountFacts> {
  try {
    const [session, identity] = await Promise.all([kv.get(AUTH_SESSION_KEY), kv.get(AUTH_ID_KEY)]);
    const activeDid = receivedDid(Object(identity).did) ?? null;
    return { loggedIn: session === true, activeDid };
  } catch {
    return { loggedIn: true, activeDid: null };
  }
}
