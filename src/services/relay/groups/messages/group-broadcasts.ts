import type { MessageApi } from '@/core/message-api';
import { serverTimeNow } from '@/core/server-time';
import { logFailure } from '@/lib/errors';
import type { MeetingRecord, SendConfirmation } from '@/services/chat/chat-records';
import { frameGroupSystem, frameMeetingRecord } from '@/services/groups/wire/group-system-frames';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { meetingRow } from './meeting-row';

interface GroupBroadcastsPorts extends Pick<GroupFlowPorts, 'chats' | 'groupStore'> {
  sendGroup(groupId: string, text: string): Promise<SendConfirmation>;
}

type GroupRow = Parameters<MessageApi['appendIncomingGroupMessage']>[1];

/** What the app itself says in normal groups. It shows here at once, as the message that it is. */
export function createGroupBroadcasts({ chats, groupStore, sendGroup }: GroupBroadcastsPorts) {
  const placeOf = ({ seq, deviceHex: dev, order }: SendConfirmation) => {
    const ts = serverTimeNow();
    return { id: `${dev}:${seq}`, ts, order: order ?? { l: ts, c: 0, dev, seq } };
  };

  /** Nowhere once the group was left, or another identity signed in. */
  function show(groupId: string, row: GroupRow): void {
    if (groupStore.getMyGroup(groupId)) chats.appendIncomingGroupMessage(groupId, row);
  }

  return {
    /** Never fails. What can't be sent still shows on this device. */
    async broadcastGroupSystem(groupId: string, text: string): Promise<void> {
      const sent = await sendGroup(groupId, frameGroupSystem(text)).catch(
        logFailure('[relay-service] 群系统消息广播失败(仅本机显示):'),
      );
      if (!sent) return chats.appendLocalGroupSystemMessage(groupId, text);
      show(groupId, { ...placeOf(sent), text, system: true });
    },

    /** Never fails. */
    async broadcastGroupMeetingRecord(groupId: string, meeting: MeetingRecord): Promise<void> {
      const sent = await sendGroup(groupId, frameMeetingRecord(meeting)).catch(
        logFailure('[relay-service] 群会议记录广播失败(忽略):'),
      );
      if (sent) show(groupId, meetingRow(placeOf(sent), meeting));
    },
  };
}
