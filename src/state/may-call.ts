import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { mayRing } from '@/services/call/call-gate';
import { refreshWhoMayReach } from '@/services/contacts/contacts-sync';
import { holdWhile } from '@/services/push/hold-while';
import * as contacts from './contacts';
import * as privacyPrefs from './privacy-prefs';

/** Most strangers who call may do so, and don't wait for longer. */
const RULES_MS = 3000;

/** Whether the identity lets that person call, whom another own device may have just let in. */
export async function mayCall(account: Did, did: Did): Promise<boolean> {
  const isAllowed = () => mayRing({ contacts, privacyPrefs }, account, did);
  // A process that a push has just started still reads them. Contacts ring at once.
  await contacts.contactsReady();
  if (contacts.getContact(did)?.state !== 'single') {
    const areUnknown = () => !privacyPrefs.privacyPrefsLoadedFor(account);
    await holdWhile(areUnknown, RULES_MS, [privacyPrefs.subscribePrivacyPrefs]);
  }
  if (isAllowed()) return true;
  await refreshWhoMayReach(account).catch(logFailure('[call] contacts not refreshed:'));
  return isAllowed();
}
