import { wakuTransport } from '@/platform/waku';
import { bindCallAccount } from '@/services/call/store/call-store';
import { bindConferenceAccount } from '@/services/conference/invites/pending-conference-invites';
import { messageRuntime } from '@/services/relay/message-runtime';
import { relayService } from '@/services/relay/relay-service';
import * as chats from '@/state/chats';
import * as contacts from '@/state/contacts';
import { createHeadlessStart } from './create-headless-start';

export const { startForPush } = createHeadlessStart({
  ...{ chats, contacts, bindCallAccount, bindConferenceAccount },
  relay: relayService,
  startMessaging: () => messageRuntime.onMessageAccountChanged(wakuTransport),
});
