import type { Translator } from '@/i18n/create-i18n';
import { didHex } from '@/lib/did';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { mentionsDid, parseMention } from '@/services/chat/codecs/mentions';
import { MEDIA_LABEL } from '@/services/chat/view/message-labels';
import { messagePreview, messagePreviewIcon } from '@/services/chat/view/message-preview';
import { isMention } from './draft-preview';

/**
 * Whether a row of the chat list shows that the last message was read. A row that begins with
 * "Draft:" or "[You were mentioned]" doesn't.
 */
export const showRowReadReceipt = (last: ChatMessage | undefined, hasPrefix: boolean): boolean =>
  !hasPrefix && !!last?.fromMe && !last.system && last.status === 'read';

/** Checks all messages, because a picture may fail long after a later text was sent. */
export const hasUnsent = ({ messages }: Pick<Conversation, 'messages'>): boolean =>
  messages.some(
    ({ fromMe, status }) => fromMe && (status === 'failed' || status === 'translateFailed'),
  );

/**
 * Finds the newest unread message that mentions the user. `me` is the user's DID or, in a private
 * group, their signing key. Returns null while `me` isn't known.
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

/**
 * Returns the text that the chat list shows for a message. The app's labels for media are
 * translated, captions aren't.
 */
export function lastMessageText(last: ChatMessage | undefined, translate: Translator): string {
  if (!last) return '';
  const text = messagePreview(last);
  const kind = messagePreviewIcon(last);
  const label = kind && MEDIA_LABEL[kind];
  // The text of a voice note is its label, followed by how long the note is.
  const isLabel = label && (text === label || (kind === 'voice' && text.startsWith(label)));
  return isLabel ? translate(label) + text.slice(label.length) : text;
}
