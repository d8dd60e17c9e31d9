import type { Did } from '@/lib/did';
import type { CallRecordNotice } from '@/services/chat/call-timeline';
import type { Conversation, MeetingRecord } from '@/services/chat/chat-records';
import type { createIncomingMessages } from '@/services/chat/messages/incoming-messages';
import type { LostTextFinder } from '@/services/chat/messages/lost-texts';
import type { createMessageMutations } from '@/services/chat/messages/message-mutations';
import type { createMessageReads } from '@/services/chat/messages/message-reads';
import type { MessageSender } from '@/services/chat/messages/outgoing-messages';

type Mutations = Parameters<typeof createMessageMutations>[1];
type Reads = Parameters<typeof createMessageReads>[1];
type LentTo<Port extends () => unknown> = NonNullable<ReturnType<Port>>;

interface Lent {
  messageSender: MessageSender;
  groupMessageSender: MessageSender;
  privacyGroupMessageSender: MessageSender;
  lostTextFinder: LostTextFinder;
  reactionSender: LentTo<Mutations['reactionSender']>;
  editSender: LentTo<Mutations['editSender']>;
  readReceiptSender: LentTo<Reads['readSender']>;
  groupReadReceiptSender: LentTo<Reads['groupReadSender']>;
  privacyGroupReadReceiptSender: LentTo<Reads['privacyReadSender']>;
  /**
   * Sends a system message, for example "Ann has joined", to a group, and also shows it in the
   * group's conversation on this device. The next function does the same with the record of a
   * meeting.
   */
  groupSystemBroadcaster(groupId: string, text: string): unknown;
  groupMeetingRecordBroadcaster(groupId: string, meeting: MeetingRecord): Promise<boolean>;
  /** Tries again to decrypt the peer's messages. */
  retryHandler(peer: Did): unknown;
  peerPullHandler(conversation: Conversation): unknown;
  incomingNotifier: Parameters<typeof createIncomingMessages>[1]['notifyIncoming'];
  incomingGroupNotifier(conversationId: string): unknown;
  callRecordNotifier(notice: CallRecordNotice): unknown;
  meetingEndedNotifier(groupId: string): unknown;
  foregroundChecker(): boolean;
}

export type ChatRegistry = ReturnType<typeof createChatRegistry>;

/**
 * Functions that other services provide while they run: the relay service provides those that send
 * messages, the push service those for notifications. Fetch a function for each use, because its
 * service may start or stop at any time.
 */
export function createChatRegistry() {
  const lent: { [Name in keyof Lent]?: Lent[Name] | null } = {};

  const setterOf =
    <Name extends keyof Lent>(name: Name) =>
    (content: Lent[Name] | null): void => {
      lent[name] = content as (typeof lent)[Name];
    };

  return {
    lent: <Name extends keyof Lent>(name: Name): Lent[Name] | null => lent[name] ?? null,

    setters: {
      setMessageSender: setterOf('messageSender'),
      setGroupMessageSender: setterOf('groupMessageSender'),
      setPrivacyGroupMessageSender: setterOf('privacyGroupMessageSender'),
      setLostTextFinder: setterOf('lostTextFinder'),
      setReactionSender: setterOf('reactionSender'),
      setEditSender: setterOf('editSender'),
      setReadReceiptSender: setterOf('readReceiptSender'),
      setGroupReadReceiptSender: setterOf('groupReadReceiptSender'),
      setPrivacyGroupReadReceiptSender: setterOf('privacyGroupReadReceiptSender'),
      setGroupSystemBroadcaster: setterOf('groupSystemBroadcaster'),
      setGroupMeetingRecordBroadcaster: setterOf('groupMeetingRecordBroadcaster'),
      setRetryHandler: setterOf('retryHandler'),
      setPeerPullHandler: setterOf('peerPullHandler'),
      setIncomingNotifier: setterOf('incomingNotifier'),
      setIncomingGroupNotifier: setterOf('incomingGroupNotifier'),
      setCallRecordNotifier: setterOf('callRecordNotifier'),
      setMeetingEndedNotifier: setterOf('meetingEndedNotifier'),
      setForegroundChecker: setterOf('foregroundChecker'),
    },
  };
}
