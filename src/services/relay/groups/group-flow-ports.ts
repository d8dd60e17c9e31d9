import type { MessageApi } from '@/core/message-api';
import type { Did } from '@/lib/did';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import type * as ContactsSync from '@/services/contacts/contacts-sync';
import type * as Announcements from '@/services/groups/announcements/announcement-service';
import type * as NormalGroups from '@/services/groups/normal/normal-group-service';
import type * as PrivacyGroups from '@/services/groups/privacy/privacy-group-service';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { isMessageLost } from '@/services/relay/outbound/lost-text-finder';
import type { SendPlaintext } from '@/services/relay/plaintext-sender';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';
import type * as GroupStore from '@/state/groups';

export interface GroupFlowPorts {
  account: RunningAccount;
  chats: MessageApi;
  chatStore: Pick<typeof ChatStore, 'notifyMeetingEnded' | 'waitForLocalAccountData'>;
  contactStore: Pick<typeof ContactStore, 'isBlocked'>;
  contactsSync: Pick<typeof ContactsSync, 'refreshBeforeRefusal'>;
  /**
   * A person's name as others may read it. It must not be this user's private remark on them,
   * because it is sent to whole groups.
   */
  lookUpNameForOthers(did: Did): Promise<string>;
  /** The user's groups, their members, and which groups lack a key. */
  groupStore: typeof GroupStore;
  normalGroups: Pick<
    typeof NormalGroups,
    'confirmInviteApplication' | 'refreshGroupLook' | 'refreshGroupState'
  >;
  privacyGroups: Pick<
    typeof PrivacyGroups,
    'applyPrivacyLeave' | 'flushPrivacyLeaves' | 'refreshPrivacyGroupState'
  >;
  announcements: Pick<
    typeof Announcements,
    'readyAnnouncement' | 'refreshAnnouncement' | 'resealAnnouncementIfNeeded'
  >;
  /** Sends a message to one identity. */
  sendPlaintext: SendPlaintext;
  isMessageLost: typeof isMessageLost;
  /** Whether the user has applied to join the group. `did` is their own identity. */
  hasAppliedToGroup(did: Did, groupId: string): Promise<boolean>;
  /** Tells the user's other devices that the user has joined a group. */
  sendMyGroupsSyncNotice(): Promise<void>;
  /**
   * Takes the call signals that were sent to a group. Fails while the code for calls isn't ready.
   */
  calls: Pick<SignalingClient, 'handleInboundSettled'>;
}
