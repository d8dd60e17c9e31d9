import { readDiagLog } from '@/diagnostics/push-diag-log';
import { NOBODY } from '@/lib/received-values';
import { appState } from '@/platform/app-state';
import { setAppState } from '@/platform/app-state.node';
import { fetchPeerCard, resolveToDid } from '@/services/contacts/contact-service';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { startPushes } from '@/services/push/push-background';
import { getPrekeyBundle } from '@/services/relay/prekey-bundle';
import { startMobileRuntime } from '@/services/runtime/use-mobile-runtime';
import { storeListDevices } from '@/services/store/account-calls';
import { getPresence } from '@/services/store/presence-calls';
import { currentIdentity } from '@/state/accounts';
import * as chats from '@/state/chats';
import * as contacts from '@/state/contacts';
import { identityContext } from '@/state/identity';
import * as profile from '@/state/my-profile';
import { updateNotifyPrefs } from '@/state/notify-prefs';
import { getPrivacyPrefsSnapshot, updatePrivacyPrefs } from '@/state/privacy-prefs';
import * as calls from './calls.ts';
import * as talks from './chats.ts';
import { watchDevice } from './device-watch.ts';
import * as faults from './faults.ts';
import * as groups from './groups.ts';
import * as identities from './identities.ts';
import * as largeFiles from './large-files.ts';
import * as media from './media.ts';
import * as meetings from './meetings.ts';
import type { PhoneEvent } from './messages.ts';
import * as notifications from './notifications.ts';
import * as pairing from './pairing.ts';
import * as pictures from './pictures.ts';
import * as traces from './traces.ts';
import { wake } from './wake.ts';

/**
 * The commands that a test can send to a phone. A new one becomes a line here or, if its area has a
 * file of its own, such as `chats.ts` for the chats, a function there.
 */
export const commands = {
  ...identities,
  signOut: chats.signOutCurrentIdentity,
  switchIdentity: chats.switchIdentity,
  removeIdentity: chats.removeIdentity,
  finishCleanups: chats.finishCleanups,
  /** The identity that is signed in, and its sign-in method. */
  auth: identityContext.auth,
  /** This phone's device keys for the identity that is signed in. */
  deviceSession: loadDeviceSession,
  devices: () => storeListDevices(currentIdentity() ?? NOBODY),
  wake,
  openApp,
  setAppState,

  ...talks,
  ...media,
  ...largeFiles,
  ...calls,
  ...groups,
  ...meetings,
  ...notifications,
  ...pairing,
  ...pictures,
  ...faults,
  ...traces,
  diagnostics: readDiagLog,
  setNickname: profile.setMyNickname,
  setUsername: profile.setMyUsername,
  profile: profile.profileSnapshot,
  setPrivacy: updatePrivacyPrefs,
  privacy: getPrivacyPrefsSnapshot,
  setNotifyPrefs: updateNotifyPrefs,

  find: resolveToDid,
  search: contacts.searchGlobal,
  peer: fetchPeerCard,
  /** When a person was last online, if their privacy settings allow it. */
  presence: getPresence,
  /** The public keys that are needed to write to a person. */
  prekeys: getPrekeyBundle,
  addContact: contacts.addContact,
  setRemark: contacts.setContactRemark,
  block: contacts.blockPeer,
  unblock: contacts.unblockPeer,
  contacts: contacts.getContacts,
};

/**
 * Brings the app to the foreground, as when the user opens it. Its process may already be running,
 * because the system started it for a push.
 */
async function openApp(): Promise<void> {
  setAppState('active');
  await chats.hydrateAuth();
  startMobileRuntime();
  await wake();
}

/**
 * Starts the app on the simulated phone. In the background, as the system starts it for a push, the
 * app shows no screen and only waits for pushes.
 */
export async function start(tell: (event: PhoneEvent) => void): Promise<void> {
  watchDevice((notice) => tell({ notice }));
  if (appState.current === 'active') await openApp();
  else startPushes();
}
