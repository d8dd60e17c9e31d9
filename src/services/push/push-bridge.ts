import { appState } from '@/platform/app-state';
import { attention } from '@/platform/attention';
import { hasPushService } from '@/platform/push/firebase-messaging';
import * as calls from '@/services/call/device-store/call-store';
import { callForeground } from '@/services/call/ringing/call-foreground';
import { readViewSources } from '@/services/call/signals/local-call-view-sources';
import { readAccountFacts } from '@/services/call/signals/push-delivery-stance';
import { peerDidBySenderDevice } from '@/services/chat/chat-dao';
import * as invites from '@/services/conference/invites/pending-conference-invites';
import { messageRuntime } from '@/services/relay/message-runtime';
import { relayService } from '@/services/relay/relay-service';
import * as accounts from '@/state/accounts';
import * as chats from '@/state/chats';
import * as contacts from '@/state/contacts';
import * as convPrefs from '@/state/conv-prefs';
import { getAccountDb } from '@/state/db/account-db';
import { identityContext } from '@/state/identity-context';
import { mayCall } from '@/state/may-call';
import * as prefs from '@/state/notify-prefs';
import { kvGet } from '@/state/persist';
import { createPushBridge } from './create-push-bridge';
import { fcmChannel } from './fcm-channel';
import { notifLedger } from './notif-ledger';
import { pushPresenter } from './notify/presenter';
import * as callers from './receive/incoming-caller';
import * as meetings from './receive/meeting-stance';

export const pushBridge = createPushBridge({
  ...{ appState, attention, hasPushService, relayService, messages: messageRuntime },
  channel: fcmChannel,
  ...{ accounts, chats, contacts, convPrefs, identityContext, prefs },
  ...{ calls, invites, meetings, callers, readViewSources, foreground: callForeground },
  ledger: notifLedger,
  presenter: pushPresenter,
  accountFacts: () => readAccountFacts({ get: kvGet }),
  mayCall,
  async ownerOfDevice(deviceHex) {
    const db = getAccountDb();
    return db ? peerDidBySenderDevice(db, deviceHex) : null;
  },
});
