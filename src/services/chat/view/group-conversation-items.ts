import type { ChatMessage, MeetingRecord } from '@/services/chat/chat-records';
import { parseContactCard, parseInviteCard } from '@/services/chat/codecs/cards';
import { isUnreadable } from '@/services/chat/codecs/unreadable';
import { buildItems, type ChatItem } from './conversation-items';

export type GroupListItem = ChatItem | { kind: 'meeting'; id: string; info: MeetingRecord };

/** The messages of a group as its list shows them, the oldest first. */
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

/** Such messages stand there without an author, so the next one has to name its own again. */
const hasNoAuthor = ({ text }: ChatMessage): boolean =>
  parseInviteCard(text) !== null || parseContactCard(text) !== null || isUnreadable(text);

const senderOf = ({ fromMe, senderSignPub, senderDid = '' }: ChatMessage): string =>
  fromMe ? 'me' : (senderSignPub ?? senderDid);
