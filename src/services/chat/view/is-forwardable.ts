import type { ChatMessage } from '@/services/chat/chat-records';
import { isMediaPayload, mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';

/** Whether the message says something to others too. Media must be uploaded for that. */
export function isForwardable(message: ChatMessage): boolean {
  const { text, call, meeting, system, undecryptable } = message;
  if (call || meeting || system || undecryptable || !text) return false;
  if (!isMediaPayload(text)) return true;
  const frame = parseMedia(text);
  return frame !== null && mediaFrameReady(frame);
}
