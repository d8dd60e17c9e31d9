import { wakuTransport } from '@/platform/waku';
import { bindCallAccount } from '@/services/call/device-store/call-store';
import { readAccountFacts } from '@/services/call/signals/push-delivery-stance';
import { bindConferenceAccount } from '@/services/conference/invites/pending-conference-invites';
import * as contactsSync from '@/services/contacts/contacts-sync';
import { messageRuntime } from '@/services/relay/message-runtime';
import { relayService } from '@/services/relay/relay-service';
import * as accounts from '@/state/accounts';
import * as chats from '@/state/chats';
import * as contacts from '@/state/contacts';
import { openAccountDb } from '@/state/db/account-db';
import { kvGet } from '@/state/persist';
import { createHeadlessStart } from './create-headless-start';

export const { readAccountsForPush, startForPush } = createHeadlessStart({
  ...{ accounts, chats, contacts, contactsSync },
  ...{ openAccountDb, bindCallAccount, bindConferenceAccount },
  accountFacts: () => readAccountFacts({ get: kvGet }),
  relay: relayService,
  startMessaging: () => messageRuntime.onMessageAccountChanged(wakuTransport),
});
