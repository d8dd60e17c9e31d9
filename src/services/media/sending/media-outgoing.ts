import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import type { Did } from '@/lib/did';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { isMediaPayload, mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';
import { conversationById, messageById } from '@/services/chat/messages/in-memory';
import { createMediaRowActions, type MediaRowPorts } from './media-row-actions';

interface MediaOutgoingPorts extends MediaRowPorts {
  resendText(conversationId: string, id: MessageRowId, seq?: number): void;
}

type Commands = Pick<MessageCommands, 'sendMediaMessage' | 'sendAlbumMessage' | 'resend'>;

/**
 * Uploads are not available yet. Media that are uploaded already, such as those of a forwarded
 * message, go out like a text.
 */
export function createMediaOutgoing(state: MessageState, ports: MediaOutgoingPorts) {
  const rows = createMediaRowActions(state, ports);

  const commands: Commands = {
    sendMediaMessage: async () => ({ ok: false, reason: 'unavailable' }),
    sendAlbumMessage: async () => ({ ok: false, reason: 'unavailable' }),

    resend(conversationId, id, seq) {
      const message = messageById(conversationById(state, conversationId), id);
      if (!message) return;
      if (isIncomplete(message.text)) {
        rows.markSendFailed(conversationId, id, 'MEDIA_SOURCE_UNAVAILABLE');
      } else {
        ports.resendText(conversationId, id, seq);
      }
    },
  };

  return {
    ...rows,
    ...commands,

    /** Whether the text was taken care of here. */
    sendExistingMedia(conversationId: string, text: string): boolean {
      if (!isIncomplete(text)) return false;
      const details = { convId: conversationId, code: 'MEDIA_UPLOAD_INCOMPLETE' };
      console.warn('[chat] reject_incomplete_media_forward', details);
      return true;
    },

    isMediaInFlight: (_owner: Did | null, _conversationId: string, _id: MessageRowId) => false,
    discardMediaSources: (_id: string, _messages: readonly ChatMessage[], _owner: Did | null) => {},
  };
}

function isIncomplete(text: string): boolean {
  if (!isMediaPayload(text)) return false;
  const frame = parseMedia(text);
  return !frame || !mediaFrameReady(frame);
}
