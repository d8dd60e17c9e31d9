import type { ChatMessage } from '@/services/chat/chat-records';
import { mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';
import { isUnreadable } from '@/services/chat/codecs/unreadable';

/** Whether the message says something to others too. Media must be uploaded for that. */
export function isForwardable(message: ChatMessage): boolean {
  const { text, call, meeting, system, undecryptable } = message;
  if (call || meeting || system || undecryptable || !text || isUnreadable(text)) return false;
  const frame = parseMedia(text);
  return frame === null || mediaFrameReady(frame);
}
