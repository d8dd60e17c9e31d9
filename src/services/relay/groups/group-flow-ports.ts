import type { MessageApi } from '@/core/message-api';
import type { Did } from '@/lib/did';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import type * as ContactsSync from '@/services/contacts/contacts-sync';
import type * as Announcements from '@/services/groups/announcements/announcement-service';
import type * as NormalGroups from '@/services/groups/normal/normal-group-service';
import type * as PrivacyGroups from '@/services/groups/privacy/privacy-group-service';
import type * as GroupTransport from '@/services/groups/wire/group-transport';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { SendPlaintext } from '@/services/relay/plaintext-sender';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';
import type * as GroupStore from '@/state/groups';

/** Whom the flows of groups need. What has no state of its own they import. */
export interface GroupFlowPorts {
  account: RunningAccount;
  chats: MessageApi;
  chatStore: Pick<typeof ChatStore, 'notifyMeetingEnded' | 'waitForLocalAccountData'>;
  contactStore: Pick<typeof ContactStore, 'isBlocked'>;
  contactsSync: Pick<typeof ContactsSync, 'refreshBeforeRefusal'>;
  /** Without what the identity privately calls them: whole groups read it. */
  lookUpNameForOthers(did: Did): Promise<string>;
  /** The own groups, their members, and which of them miss a key. */
  groupStore: typeof GroupStore;
  normalGroups: Pick<
    typeof NormalGroups,
    'applyGroupLeave' | 'confirmInviteApplication' | 'refreshGroupLook' | 'refreshGroupState'
  >;
  privacyGroups: Pick<
    typeof PrivacyGroups,
    'applyPrivacyLeave' | 'flushPrivacyLeaves' | 'refreshPrivacyGroupState'
  >;
  announcements: Pick<
    typeof Announcements,
    'readyAnnouncement' | 'refreshAnnouncement' | 'resealAnnouncementIfNeeded'
  >;
  /** Messages of normal groups. Those of private ones are imported from `privacy-group-transport`. */
  groupTransport: typeof GroupTransport;
  /** To one identity. */
  sendPlaintext: SendPlaintext;
  /** Whether the identity has asked its owner to be let in. */
  hasAppliedToGroup(did: Did, groupId: string): Promise<boolean>;
  /** Tells the own other devices that this identity belongs to another group. */
  sendMyGroupsSyncNotice(): Promise<void>;
  /** Takes signals of meetings. Fails while nobody does. */
  calls: Pick<SignalingClient, 'handleInboundSettled'>;
}
