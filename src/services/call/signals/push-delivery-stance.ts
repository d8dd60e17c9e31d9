import { bodyOf, type Did } from '@/lib/did';
import { AUTH_ID_KEY, AUTH_SESSION_KEY } from '@/services/account/auth-keys';

/** Who is signed in, as it is stored: a push may wake a process in which nobody is yet. */
export interface AccountFacts {
  loggedIn: boolean;
  activeDid: Did | null;
}

export type PushDeliveryStance = 'logged-out' | 'other-identity' | 'deliver' | 'unknown';

/** Whether a push for that identity concerns whoever uses the phone now. */
export function pushDeliveryStance(facts: AccountFacts, target: Did | null): PushDeliveryStance {
  if (!facts.loggedIn) return 'logged-out';
  const [active, wanted] = [facts.activeDid, target].map((did) => bodyOf(did ?? ''));
  if (!active || !wanted) return 'unknown';
  return active === wanted ? 'deliver' : 'other-identity';
}

export const mayPresentPush = (stance: PushDeliveryStance): boolean =>
  stance === 'deliver' || stance === 'unknown';

/** When they can't be read, a call had better ring once too often. */
export async function readAccountFacts(kv: {
  get(key: string): Promise<unknown>;
}): Promise<AccountFacts> {
  try {
    const [session, identity] = await Promise.all([kv.get(AUTH_SESSION_KEY), kv.get(AUTH_ID_KEY)]);
    const { did } = Object(identity);
    return { loggedIn: session === true, activeDid: typeof did === 'string' ? did : null };
  } catch {
    return { loggedIn: true, activeDid: null };
  }
}
