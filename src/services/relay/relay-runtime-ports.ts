import type { MessageApi } from '@/core/message-api';
import type * as PrefNotice from '@/services/account/pref-notice';
import type * as CallRefs from '@/services/call/signals/call-ref-links';
import type * as MeetingAnswers from '@/services/call/signals/meeting-answers';
import type * as ContactService from '@/services/contacts/contact-service';
import type * as ContactsSync from '@/services/contacts/contacts-sync';
import type * as Devices from '@/services/e2ee/device-session';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';
import type * as GroupStore from '@/state/groups';
import type { IncomingCallPorts } from './dispatch/incoming-calls';
import type { OwnNoticePorts } from './dispatch/own-notices';
import type { GroupFlowPorts } from './groups/group-flow-ports';
import type { MessageLifecyclePorts } from './lifecycle/message-lifecycle';
import type { PlaintextSenderPorts } from './plaintext-sender';

/** What the relay service uses from the rest of the app. */
export interface RelayRuntimePorts
  extends Pick<PlaintextSenderPorts, 'callTiming'>,
    Pick<IncomingCallPorts, 'notePushedRefDecoded'>,
    Pick<OwnNoticePorts, 'refreshAccountPrefs'>,
    Pick<MessageLifecyclePorts, 'loadGroupVisibleFrom' | 'prewarmRelays'>,
    Pick<
      GroupFlowPorts,
      'normalGroups' | 'privacyGroups' | 'announcements' | 'groupTransport' | 'lookUpNameForOthers'
    > {
  chats: MessageApi;
  chatStore: typeof ChatStore;
  contactStore: typeof ContactStore;
  groupStore: typeof GroupStore;
  contactService: typeof ContactService;
  contactsSync: typeof ContactsSync;
  prefNotice: typeof PrefNotice;
  devices: typeof Devices;
  callRefs: typeof CallRefs;
  meetingAnswers: typeof MeetingAnswers;
  hasAppliedToGroup: GroupFlowPorts['hasAppliedToGroup'];
  requestDeviceCheck(reason: 'relay-start' | 'send-failed'): Promise<void>;
}
