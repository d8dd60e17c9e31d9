import type { Translator } from '@/i18n/create-i18n';
import { didHex } from '@/lib/did';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { mentionsDid, parseMention } from '@/services/chat/codecs/mentions';
import { MEDIA_LABEL } from '@/services/chat/view/message-labels';
import { messagePreview, messagePreviewIcon } from '@/services/chat/view/message-preview';
import { isMention } from './draft-preview';

/** A prefix takes the place of the last message, and so of its ticks. */
export const showRowReadReceipt = (last: ChatMessage | undefined, hasPrefix: boolean): boolean =>
  !hasPrefix && !!last?.fromMe && !last.system && last.status === 'read';

/** Later ones may have gone out: a picture is given up long after the text that was written to it. */
export const hasUnsent = ({ messages }: Pick<Conversation, 'messages'>): boolean =>
  messages.some(
    ({ fromMe, status }) => fromMe && (status === 'failed' || status === 'translateFailed'),
  );

/**
 * The newest unread message that mentions this member: by their DID, or in a private group by their
 * signing key. Null as long as that isn't known.
 */
export function mentionTargetOf(
  {
    messages,
    lastReadTs = 0,
    unreadBefore,
    mentionsBefore = [],
  }: Pick<Conversation, 'messages' | 'lastReadTs' | 'unreadBefore' | 'mentionsBefore'>,
  me: string | null,
): MessageRowId | null {
  if (!me) return null;
  const mentionsMe = (text: string): boolean => {
    const mention = parseMention(text);
    return !!mention && (mention.all || mentionsDid(mention, didHex, me));
  };
  const isWanted = (message: ChatMessage) =>
    message.ts > lastReadTs && isMention(message, mentionsMe);
  const before = unreadBefore ? mentionsBefore : [];
  return (messages.findLast(isWanted) ?? before.findLast(isWanted))?.id ?? null;
}

/** The last message in one line. Labels of media are ours, and translated; captions are not. */
export function lastMessageText(last: ChatMessage | undefined, translate: Translator): string {
  if (!last) return '';
  const text = messagePreview(last);
  const kind = messagePreviewIcon(last);
  const label = kind && MEDIA_LABEL[kind];
  // Behind that of a voice note stands how long it is.
  const isLabel = label && (text === label || (kind === 'voice' && text.startsWith(label)));
  return isLabel ? translate(label) + text.slice(label.length) : text;
}
