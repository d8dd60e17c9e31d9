import * as chatStore from '@/state/chats';
import * as contactStore from '@/state/contacts';
import * as groupStore from '@/state/groups';
import { hasAppliedToGroup } from '@/state/invite-cards';
import { refreshAccountPrefs } from '@/state/refresh-account-prefs';
import { createRelayRuntime } from './create-relay-runtime';

/** The relay service of this app. It runs messaging for one identity at a time. */
export const relayService = createRelayRuntime({
  chatStore,
  contactStore,
  groupStore,
  hasAppliedToGroup,
  refreshAccountPrefs,
});
