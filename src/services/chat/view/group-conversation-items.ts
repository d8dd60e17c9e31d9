import type { ChatMessage, MeetingRecord } from '@/services/chat/chat-records';
import { parseContactCard, parseInviteCard } from '@/services/chat/codecs/cards';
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
    const sender = message && !message.meeting && !isCard(message) ? senderOf(message) : undefined;
    const isFirst = sender !== previousSender;
    previousSender = sender;

    if (item.kind !== 'msg') return item;
    const { meeting, fromMe } = item.message;
    if (meeting) return { kind: 'meeting', id: item.id, info: meeting };
    return { ...item, showAvatar: isFirst && (isPrivate || !fromMe) };
  });
}

/** They stand there without an author, and what follows must not seem to be by whoever wrote before. */
const isCard = ({ text }: ChatMessage): boolean =>
  parseInviteCard(text) !== null || parseContactCard(text) !== null;

const senderOf = ({ fromMe, senderSignPub, senderDid = '' }: ChatMessage): string =>
  fromMe ? 'me' : (senderSignPub ?? senderDid);
