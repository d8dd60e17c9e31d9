import { appCore } from '@/core/app-core';
import { logFailure } from '@/lib/errors';
import * as prefNotice from '@/services/account/pref-notice';
import * as callTiming from '@/services/call/call-timing';
import * as callRefs from '@/services/call/signals/call-ref-links';
import * as meetingAnswers from '@/services/call/signals/meeting-answers';
import * as contactService from '@/services/contacts/contact-service';
import * as contactsSync from '@/services/contacts/contacts-sync';
import { lookUpNameForOthers } from '@/services/contacts/peer-profiles';
import * as devices from '@/services/e2ee/device-session';
import * as announcements from '@/services/groups/announcements/announcement-service';
import { loadGroupVisibleFrom } from '@/services/groups/device-store/group-visible-from';
import * as normalGroups from '@/services/groups/normal/normal-group-service';
import * as privacyGroups from '@/services/groups/privacy/privacy-group-service';
import * as groupTransport from '@/services/groups/wire/group-transport';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { prewarmRelays } from '@/services/sfu/relay-selector';
import * as chatStore from '@/state/chats';
import * as contactStore from '@/state/contacts';
import * as groupStore from '@/state/groups';
import { hasAppliedToGroup } from '@/state/invite-cards';
import { refreshAccountPrefs } from '@/state/refresh-account-prefs';
import { createRelayRuntime } from './create-relay-runtime';

/** The relay service of this app. It runs messaging for one identity at a time. */
export const relayService = createRelayRuntime({
  chats: appCore.messages,
  chatStore,
  contactStore,
  groupStore,
  normalGroups,
  privacyGroups,
  announcements,
  groupTransport,
  lookUpNameForOthers,
  contactService,
  contactsSync,
  prefNotice,
  devices,
  callTiming,
  callRefs,
  meetingAnswers,
  hasAppliedToGroup,
  loadGroupVisibleFrom,
  prewarmRelays,
  requestDeviceCheck,
  refreshAccountPrefs,
  notePushedRefDecoded(ref, kind) {
    // This module is loaded late, so that messaging can start without the code for calls.
    import('@/services/call/signals/call-ref-resolve')
      .then(({ notePushedRefDecoded }) => notePushedRefDecoded(ref, kind))
      .catch(logFailure('[relay-service] call ref link failed (ignored):'));
  },
});
