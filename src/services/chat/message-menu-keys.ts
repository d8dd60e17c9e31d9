import type { ChatMessage, Conversation, MessageRowId } from './chat-records';
import { parseContactCard, parseInviteCard } from './codecs/cards';
import { isMediaPayload } from './codecs/media-frame';
import { ambiguousPrivacyAnchor, anchorFromLocalId, canonicalIdOf } from './messages/message-ids';
import { isForwardable } from './view/is-forwardable';

export type MessageMenuKey = 'reply' | 'copy' | 'fwd' | 'translate' | 'edit' | 'del' | 'sel';

/** The actions that the menu offers for a message, in the order shown. */
export function messageMenuKeys(
  message: ChatMessage,
  conversation?: Conversation,
): MessageMenuKey[] {
  if (!isForwardable(message)) return ['del'];
  const edit = canEditMessage(message, conversation) ? (['edit'] as const) : [];
  return ['reply', 'copy', 'fwd', 'translate', ...edit, 'sel', 'del'];
}

/**
 * Whether people can react to the message. They can't if it shows no reactions, or if its id may
 * mean another message.
 */
export const canReactTo = (
  { id, call, undecryptable }: ChatMessage,
  conversation?: Conversation,
): boolean => !call && !undecryptable && !hasTwin(id, conversation);

/**
 * Whether another message of a private group has the same number. That happens if two phones of a
 * member send at the same moment.
 */
const hasTwin = (id: MessageRowId, conversation: Conversation | undefined): boolean =>
  conversation !== undefined && ambiguousPrivacyAnchor(conversation, canonicalIdOf(id));

/**
 * Only own texts can be edited, and only after they were sent, because an edit names the message by
 * its final id.
 */
export function canEditMessage(message: ChatMessage, conversation?: Conversation): boolean {
  const { id, text, fromMe, system, undecryptable, call, meeting } = message;
  if (!fromMe || system || undecryptable || call || meeting) return false;
  if (!text || isMediaPayload(text) || parseContactCard(text) || parseInviteCard(text))
    return false;
  return anchorFromLocalId(id) !== null && !hasTwin(id, conversation);
}
