import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { mayRing } from '@/services/call/call-gate';
import { refreshBeforeRefusal } from '@/services/contacts/contacts-sync';
import { holdWhile } from '@/services/push/hold-while';
import * as contacts from './contacts';
import * as privacyPrefs from './privacy-prefs';

/**
 * How long to wait for the user's privacy settings. After that the call is allowed, because by
 * default everybody may call.
 */
const RULES_MS = 3000;

/**
 * Whether the identity accepts calls from one of these people. Before a refusal, the contacts and
 * settings are fetched again, because the user may just have changed them on another device. If
 * others were refused a moment ago, that takes up to 10 s.
 */
export async function mayCall(account: Did, ...callers: readonly Did[]): Promise<boolean> {
  const isAllowed = () => callers.some((did) => mayRing({ contacts, privacyPrefs }, account, did));
  // If a push has just started the app, the contacts are still being read. Callers who aren't
  // contacts also have to wait for the privacy settings.
  await contacts.contactsReady();
  if (!callers.some((did) => contacts.getContact(did)?.state === 'single')) {
    const areUnknown = () => !privacyPrefs.privacyPrefsLoadedFor(account);
    await holdWhile(areUnknown, RULES_MS, [privacyPrefs.subscribePrivacyPrefs]);
  }
  if (isAllowed()) return true;
  await refreshBeforeRefusal(account).catch(logFailure('[call] contacts not refreshed:'));
  return isAllowed();
}
