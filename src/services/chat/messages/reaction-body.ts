import { receivedMessageName } from '@/lib/received-values';
import type { MessageRowId } from '@/services/chat/chat-records';
import { frameFields, framePrefix } from '@/services/chat/codecs/frame';

const REACTION = framePrefix('react:');

/**
 * Reads a reaction that was sent as a text. `id` names the message that it reacts to, and is
 * missing if no message can have that name.
 */
export function parseReaction(text: string): { id?: MessageRowId; emoji: string } | null {
  const { t, e } = frameFields(REACTION, text);
  if (typeof t !== 'string' || typeof e !== 'string') return null;
  return { id: receivedMessageName(t), emoji: e };
}
