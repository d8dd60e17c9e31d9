import type { MessageApi } from '@/core/message-api';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import type { ChatMessage, MessageOrder } from '@/services/chat/chat-records';
import { orderOf } from '@/services/chat/message-order';
import { retranslateSystem } from '@/services/chat-list/retranslate-system';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';

/** Two system lines can only tell of the same event if less time than this lies between them. */
const TOGETHER_MS = 5 * 60_000;

interface Line {
  text: string;
  order: MessageOrder;
}

/** The lines in a group's chat that the app wrote, such as "joined". */
export function linesIn(
  chats: Pick<MessageApi, 'conversationIdForGroup' | 'getConversation'>,
  groupId: string,
): ChatMessage[] {
  const conversation = chats.getConversation(chats.conversationIdForGroup(groupId) ?? '');
  return conversation?.messages.filter(({ system }) => system) ?? [];
}

/**
 * Whether the group's chat already shows the event that a new system line announces. Two phones of
 * the owner can announce the same change, and newcomers have seen another line about their own
 * joining.
 */
export async function isToldAlready(
  { chats, lookUpNameForOthers }: Pick<GroupFlowPorts, 'chats' | 'lookUpNameForOthers'>,
  groupId: string,
  { text, order }: Line,
  self: Did,
): Promise<boolean> {
  // Whether a system line was written at about the same time as the new one. Either may have been
  // sent much later.
  const isNear = (line: ChatMessage) => Math.abs(orderOf(line).l - order.l) < TOGETHER_MS;
  const near = linesIn(chats, groupId).filter(isNear);
  if (near.some((line) => line.text === text && line.order?.dev !== order.dev)) return true;
  if (!near.some((line) => line.text === t('你加入了群聊'))) return false;
  const who = await lookUpNameForOthers(self);
  const own = [t('{who} 加入了群组', { who }), t('{who} 通过邀请链接加入群组', { who })];
  return own.map(retranslateSystem).includes(retranslateSystem(text));
}
