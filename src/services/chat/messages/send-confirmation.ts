import { storedMessageName } from '@/lib/received-values';
import type { Conversation, MessageRowId, SendConfirmation } from '@/services/chat/chat-records';
import { ServiceError } from '@/services/http/service-error';
import { messageById } from './in-memory';
import { freeRowId } from './message-ids';

/**
 * The id of a sent message on all devices. Fails if the confirmation lacks the message's number or
 * device.
 */
export function confirmedMessageId(
  { seq, deviceHex, canonicalId }: SendConfirmation,
  preferCanonical = false,
): MessageRowId {
  if (preferCanonical && canonicalId) return canonicalId;
  if (Number.isSafeInteger(seq) && seq >= 0 && deviceHex) {
    return storedMessageName(`${deviceHex}:${seq}`);
  }
  throw new ServiceError(
    'ERR_SEND_ACK_INVALID',
    'Message send did not return a valid confirmation',
  );
}

/**
 * The id of a sent message in its conversation. A hash of the text is added if another message has
 * the same id.
 */
export function confirmedConversationRowId(
  confirmation: SendConfirmation,
  conversation: Conversation,
  text: string,
): MessageRowId {
  const id = confirmedMessageId(confirmation, conversation.kind === 'privacy');
  return freeRowId({ id, fromMe: true, text }, messageById(conversation, id));
}
