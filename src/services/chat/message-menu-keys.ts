import type { ChatMessage, Conversation, MessageRowId } from './chat-records';
import { parseContactCard, parseInviteCard } from './codecs/cards';
import { isMediaPayload } from './codecs/media-frame';
import { ambiguousPrivacyAnchor, anchorFromLocalId, canonicalIdOf } from './messages/message-ids';
import { isForwardable } from './view/is-forwardable';

/** What the menu of a message offers. */
export type MessageMenuKey = 'reply' | 'copy' | 'fwd' | 'translate' | 'edit' | 'del' | 'sel';

/** In the order of the menu. */
export function messageMenuKeys(
  message: ChatMessage,
  conversation?: Conversation,
): MessageMenuKey[] {
  if (!isForwardable(message)) return ['del'];
  const edit = canEditMessage(message, conversation) ? (['edit'] as const) : [];
  return ['reply', 'copy', 'fwd', 'translate', ...edit, 'sel', 'del'];
}

/**
 * Not to what shows no reactions, nor where several messages go by one id and nobody could be told
 * which one is meant.
 */
export const canReactTo = (
  { id, call, undecryptable }: ChatMessage,
  conversation?: Conversation,
): boolean => !call && !undecryptable && canonicalIdOf(id) === id && !hasTwin(id, conversation);

/** Two phones of a member, writing in the same moment, give their texts the same number. */
const hasTwin = (id: MessageRowId, conversation: Conversation | undefined): boolean =>
  conversation !== undefined && ambiguousPrivacyAnchor(conversation, id);

/** Only own texts, and only once they are sent: an edit names the message by its final id. */
export function canEditMessage(message: ChatMessage, conversation?: Conversation): boolean {
  const { id, text, fromMe, system, undecryptable, call, meeting } = message;
  if (!fromMe || system || undecryptable || call || meeting) return false;
  if (!text || isMediaPayload(text) || parseContactCard(text) || parseInviteCard(text))
    return false;
  return anchorFromLocalId(id) !== null && !hasTwin(id, conversation);
}
