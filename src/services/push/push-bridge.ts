import * as accounts from '@/state/accounts';
import * as chats from '@/state/chats';
import * as contacts from '@/state/contacts';
import * as convPrefs from '@/state/conv-prefs';
import { identityContext } from '@/state/identity-context';
import { mayCall } from '@/state/may-call';
import * as prefs from '@/state/notify-prefs';
import { createPushBridge } from './create-push-bridge';

export const pushBridge = createPushBridge({
  ...{ accounts, chats, contacts, convPrefs, identityContext, mayCall, prefs },
});
