import type { ChatMessage } from '@/services/chat/chat-records';
import { mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';
import { isUnreadable } from '@/services/chat/codecs/unreadable';

/** Whether the message makes sense to other people. Media must be uploaded first. */
export function isForwardable(message: ChatMessage): boolean {
  const { text, call, meeting, system, undecryptable } = message;
  if (call || meeting || system || undecryptable || !text || isUnreadable(text)) return false;
  const frame = parseMedia(text);
  return frame === null || mediaFrameReady(frame);
}
