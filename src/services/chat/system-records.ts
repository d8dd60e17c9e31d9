import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { conversationById, conversationOfGroup } from '@/services/chat/messages/in-memory';
import type { ChatMessage, MeetingRecord } from './chat-records';
import { insertSorted, MADE_HERE } from './message-order';

interface SystemRecordPorts {
  persistMsg(conversationId: string, message: ChatMessage): void;
  meetingRecordPreview(meeting: MeetingRecord): string;
}

/** Adds the app's notices, and the records of group meetings, to conversations. */
export function createSystemRecords(state: MessageState, ports: SystemRecordPorts) {
  function append(
    conversationId: string,
    content: Pick<ChatMessage, 'text' | 'system' | 'meeting'>,
    ts = serverTimeNow(),
  ): void {
    if (!conversationById(state, conversationId)) return;
    const id = state.nextLocalId('m');
    const order = { l: ts, c: 0, dev: MADE_HERE, seq: state.idSequence };
    const message = { id, fromMe: false, ts, order, ...content };
    state.replace(conversationId, (conversation) => ({
      ...conversation,
      messages: insertSorted(conversation.messages, message),
    }));
    ports.persistMsg(conversationId, message);
    state.persistConversation(conversationId);
  }

  const appendSystemMessage = (conversationId: string, text: string, time?: number): void =>
    append(conversationId, { text, system: true }, time);

  return {
    appendSystemMessage,

    appendMeetingRecord: (conversationId: string, meeting: MeetingRecord): void =>
      append(conversationId, { text: ports.meetingRecordPreview(meeting), meeting }),

    appendLocalGroupSystemMessage(groupId: string, text: string): void {
      const conversation = conversationOfGroup(state, groupId);
      if (conversation) appendSystemMessage(conversation.id, text);
    },
  };
}
