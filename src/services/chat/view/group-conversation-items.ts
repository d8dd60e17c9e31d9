import type { ChatMessage, MeetingRecord } from '@/services/chat/chat-records';
import { parseContactCard, parseInviteCard } from '@/services/chat/codecs/cards';
import { isUnreadable } from '@/services/chat/codecs/unreadable';
import { buildItems, type ChatItem } from './conversation-items';

export type GroupListItem = ChatItem | { kind: 'meeting'; id: string; info: MeetingRecord };

/** The items of a group's conversation, oldest first. */
export function buildGroupItems(
  messages: readonly ChatMessage[],
  isPrivate: boolean,
  dayLabel?: (ts: number) => string,
): GroupListItem[] {
  let previousSender: string | undefined;
  return buildItems(messages, dayLabel).map((item) => {
    const message = item.kind === 'msg' ? item.message : undefined;
    const sender =
      message && !message.meeting && !hasNoAuthor(message) ? senderOf(message) : undefined;
    const isFirst = sender !== previousSender;
    previousSender = sender;

    if (item.kind !== 'msg') return item;
    const { meeting, fromMe } = item.message;
    if (meeting) return { kind: 'meeting', id: item.id, info: meeting };
    return { ...item, showAvatar: isFirst && (isPrivate || !fromMe) };
  });
}

/**
 * Whether the message is shown without its author. The next message then has to show the author
 * again.
 */
const hasNoAuthor = ({ text }: ChatMessage): boolean =>
  parseInviteCard(text) !== null || parseContactCard(text) !== null || isUnreadable(text);

const senderOf = ({ fromMe, senderSignPub, senderDid }: ChatMessage): string =>
  fromMe ? 'me' : (senderSignPub ?? senderDid ?? '');
