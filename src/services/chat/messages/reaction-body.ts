import { frameFields, framePrefix } from '@/services/chat/codecs/frame';

const REACTION = framePrefix('react:');

/**
 * Reads a reaction that was sent as a text. `t` is the row id of the message that it reacts to, `e`
 * the emoji.
 */
export function parseReaction(text: string): { t: string; e: string } | null {
  const { t, e } = frameFields(REACTION, text);
  return typeof t === 'string' && typeof e === 'string' ? { t, e } : null;
}
