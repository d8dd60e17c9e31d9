import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { mayRing } from '@/services/call/call-gate';
import { refreshContactsFromStore } from '@/services/contacts/contacts-sync';
import * as contacts from './contacts';
import * as privacyPrefs from './privacy-prefs';

/** Whether the identity lets that person call, whom another own device may have just added. */
export async function mayCall(account: Did, did: Did): Promise<boolean> {
  const isAllowed = () => mayRing({ contacts, privacyPrefs }, account, did);
  if (isAllowed()) return true;
  await refreshContactsFromStore(account).catch(logFailure('[call] contacts not refreshed:'));
  return isAllowed();
}
