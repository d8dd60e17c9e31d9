import type { MessageApi } from '@/core/message-api';
import { shortDid } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MeetingRecord } from '@/services/chat/chat-records';
import { newestMessage } from '@/services/chat/message-order';
import { totalUnreadOf } from '@/services/chat/unread';
import type { ChatRegistry } from './chat-registry';

interface ChatAccessorPorts {
  messages: MessageApi;
  lent: ChatRegistry['lent'];
  /** Whether the conversation is neither hidden nor deleted. */
  isConvVisible(sessionId: string): boolean;
}

/**
 * Functions that combine several parts of the chats, for example the messages with the user's
 * settings.
 */
export function createChatAccessors({ messages, lent, isConvVisible }: ChatAccessorPorts) {
  return {
    lastMessage: ({ messages }: Conversation): ChatMessage | undefined => newestMessage(messages),

    displayName: ({ kind, name, did }: Conversation): string =>
      name || (kind === 'group' || kind === 'privacy' ? '群聊' : shortDid(did)),

    totalUnread: (): number =>
      totalUnreadOf(
        messages
          .snapshot()
          // The first look-up of whether a conversation is hidden is slow, so that is only done for
          // those with unread messages.
          .filter(({ unread }) => unread > 0)
          .map(({ id, unread }) => ({
            unread,
            countsTowardTotal: isConvVisible(messages.conversationSessionId(id) ?? ''),
          })),
      ),

    /**
     * Sends a system message to the whole group. If the relay service isn't running, the message
     * appears only on this device.
     */
    broadcastGroupSystemMessage(groupId: string, text: string): void {
      const broadcast = lent('groupSystemBroadcaster');
      if (broadcast) broadcast(groupId, text);
      else messages.appendLocalGroupSystemMessage(groupId, text);
    },

    /**
     * Sends the record of a meeting to the whole group. Returns false if that fails. Until the
     * relay service has first started, the record appears only on this device, and the result is
     * true.
     */
    async broadcastGroupMeetingRecord(groupId: string, meeting: MeetingRecord): Promise<boolean> {
      const broadcast = lent('groupMeetingRecordBroadcaster');
      if (broadcast) return broadcast(groupId, meeting);
      const conversationId = messages.conversationIdForGroup(groupId);
      if (conversationId) messages.appendMeetingRecord(conversationId, meeting);
      return true;
    },

    notifyMeetingEnded(groupId: string): void {
      try {
        lent('meetingEndedNotifier')?.(groupId);
      } catch (error) {
        logFailure('[chat] 会议结束通知失败(忽略):')(error);
      }
    },
  };
}
