import type { MessageApi } from '@/core/message-api';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { storedMessageName } from '@/lib/received-values';
import type {
  MeetingRecord,
  MessageOrder,
  SendConfirmation,
  TextAttempt,
} from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { noteOwedLine, owedLines, settleOwedLine } from '@/services/groups/normal/owed-lines';
import { frameGroupSystem, frameMeetingRecord } from '@/services/groups/wire/group-system-frames';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { stampFor } from '@/services/relay/groups/group-sending';
import { meetingRow } from '@/services/relay/groups/meeting-row';

interface GroupBroadcastsPorts extends Pick<GroupFlowPorts, 'account' | 'chats' | 'groupStore'> {
  sendGroup(groupId: string, text: string, attempt?: TextAttempt): Promise<SendConfirmation>;
}

type GroupRow = Parameters<MessageApi['appendIncomingGroupMessage']>[1];

/**
 * Lines that the app itself writes to normal groups, such as "Ann has joined the group". A line is
 * shown here at once, as the same message that the others get. It stays noted until it is sent:
 *
 *     noted ──> placed, shown ──> sent ──> forgotten
 *                            └──> failed ──> sent again by `sendOwedLines`
 */
export function createGroupBroadcasts({
  account,
  chats,
  groupStore,
  sendGroup,
}: GroupBroadcastsPorts) {
  const inTurn = createKeyedQueue();

  const placeOf = (order: MessageOrder) => ({
    id: storedMessageName(`${order.dev}:${order.seq}`),
    ts: serverTimeNow(),
    order,
  });

  /**
   * Shows a line in the group's chat, unless the user has left the group meanwhile, or another
   * identity has signed in that isn't in it.
   */
  function show(groupId: string, row: GroupRow): void {
    if (groupStore.getMyGroup(groupId)) chats.appendIncomingGroupMessage(groupId, row);
  }

  async function place(
    { did, deviceId: dev }: DeviceSession,
    groupId: string,
    text: string,
  ): Promise<void> {
    const { seq, hlc } = await stampFor(dev, groupId);
    const order = { ...hlc, dev, seq };
    await noteOwedLine(did, groupId, { text, order });
    show(groupId, { ...placeOf(order), text, system: true });
  }

  /**
   * Sends the members all notices that the app has written for this group and not sent yet. Never
   * fails.
   */
  async function sendOwedLines(groupId: string): Promise<void> {
    const session = account.session();
    if (!session) return;
    const sendAll = async () => {
      for (const { text, order } of await owedLines(session.did, groupId)) {
        if (!order) await place(session, groupId, text);
      }
      for (const line of await owedLines(session.did, groupId)) {
        if (!account.sameAccount(session)) return;
        const attempt = line.order && { order: line.order };
        await sendGroup(groupId, frameGroupSystem(line.text), attempt);
        await settleOwedLine(session.did, groupId, line);
      }
    };
    await inTurn(`${session.did}/${groupId}`, sendAll).catch(
      logFailure('[relay-service] 群系统消息广播失败(稍后补发):'),
    );
  }

  return {
    sendOwedLines,

    /**
     * Shows a system line in the group and sends it to the members. While messaging doesn't run,
     * the line appears only on this device. Never fails.
     */
    async broadcastGroupSystem(groupId: string, text: string): Promise<void> {
      const session = account.session();
      if (!session) return chats.appendLocalGroupSystemMessage(groupId, text);
      await place(session, groupId, text).catch(logFailure('[relay-service] 群系统消息保存失败:'));
      await sendOwedLines(groupId);
    },

    /**
     * Sends a meeting's record to the members of its group. Shows it in the chat here only if that
     * has worked, and returns whether it has.
     */
    async broadcastGroupMeetingRecord(groupId: string, meeting: MeetingRecord): Promise<boolean> {
      const sent = await sendGroup(groupId, frameMeetingRecord(meeting)).catch(
        logFailure('[relay-service] 群会议记录广播失败:'),
      );
      if (!sent) return false;
      const { seq, deviceHex: dev } = sent;
      const order = sent.order ?? { l: serverTimeNow(), c: 0, dev, seq };
      show(groupId, meetingRow({ ...placeOf(order), fromMe: true }, meeting));
      return true;
    },
  };
}
