import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import {
  isMediaPayload,
  type MediaFrame,
  mediaFrameItems,
  mediaFrameReady,
  parseMedia,
} from '@/services/chat/codecs/media-frame';
import { mediaItemReady } from '@/services/chat/codecs/media-items';
import { mimeFromUri } from '@/services/chat/codecs/mime';
import { isSequenceNumber } from '@/services/chat/message-payload';
import { conversationById, messageById } from '@/services/chat/messages/in-memory';
import { prepareAlbum } from './album-media-send';
import type { MediaOutgoingPorts, MediaSendResult } from './media-outgoing-types';
import type { createMediaRowActions } from './media-row-actions';
import { type Prepare, sourcesOf } from './prepared-media';
import { prepareFile, prepareVoiceNote } from './single-media-send';

type Ports = Pick<
  MediaOutgoingPorts,
  'fileTasks' | 'texts' | 'persistable' | 'outboxHoldInfo' | 'removeOutbox'
>;

interface Sending {
  start(conversationId: string, prepare: Prepare, id: MessageRowId): Promise<MediaSendResult>;
  rows: Pick<ReturnType<typeof createMediaRowActions>, 'markSendFailed'>;
}

/** Sends an own message again, and continues where the last attempt stopped. */
export function createMessageResend(
  state: MessageState,
  ports: Ports,
  { start, rows }: Sending,
): MessageCommands['resend'] {
  /**
   * Prepares a message whose media are already uploaded, so that only the relay must still accept
   * it.
   */
  const prepareUploaded =
    ({ id, text, mediaSendSeq }: ChatMessage, reuseSeq?: number): Prepare =>
    async (send) => {
      const db = ports.persistable();
      if (db && mediaSendSeq === undefined) {
        // Former versions of the app kept messages with media in the outbox, together with their
        // sequence number.
        const held = await ports.outboxHoldInfo(db, id);
        const seq = held?.sentSeq ?? reuseSeq;
        if (isSequenceNumber(seq)) {
          send.change({ mediaSendSeq: seq });
          await send.save();
        }
        if (held) await ports.removeOutbox(db, id);
      }
      return { text, files: {} };
    };

  async function resendMedia(
    { id: conversationId }: Conversation,
    message: ChatMessage,
    seq?: number,
  ): Promise<void> {
    const { id, text, status } = message;
    const fail = (error: string) => rows.markSendFailed(conversationId, id, error);
    const frame = parseMedia(text);
    if (frame && mediaFrameReady(frame)) {
      const { ok } = await start(conversationId, prepareUploaded(message, seq), id);
      return ok ? undefined : fail('MEDIA_RETRY_PREPARE_FAILED');
    }

    const sources = sourcesOf(message);
    const itemCount = frame ? mediaFrameItems(frame).length : 0;
    if (!frame || sources.length !== itemCount) {
      const details = { msgId: id, itemCount, sourceCount: sources.length };
      console.warn('[chat] 拦截未上传完成的媒体重发:', details);
      return fail('MEDIA_SOURCE_UNAVAILABLE');
    }
    if (status === 'sending') return;
    const result = await start(conversationId, prepareAgain(frame, sources), id);
    if (result.ok) return;
    fail(result.reason === 'too-large' ? 'MEDIA_TOO_LARGE' : 'MEDIA_SOURCE_UNAVAILABLE');
  }

  return (conversationId, id, seq) => {
    const conversation = conversationById(state, conversationId);
    const message = messageById(conversation, id);
    if (!conversation || !message) return;
    if (!isMediaPayload(message.text)) return ports.texts.resendText(conversationId, id, seq);
    if (ports.fileTasks.isSending(state.ownerDid, conversation.id, id)) return;
    resendMedia(conversation, message, seq).catch(logFailure('[chat] 媒体重试准备失败:'));
  };
}

function prepareAgain(frame: MediaFrame, sources: readonly string[]): Prepare {
  const { mediaType, name, caption, durationMs } = frame;
  const files = mediaFrameItems(frame).map((item, index) => {
    const { mime, w, h, durationMs } = item;
    const uri = sources[index] ?? '';
    const uploaded = mediaItemReady(item) ? item : undefined;
    return { uri, mime: mime || mimeFromUri(uri), w, h, durationMs, uploaded };
  });
  const [file] = files;
  if (file && mediaType === 'file') return prepareFile({ ...file, name, caption });
  if (file && mediaType === 'voice') return prepareVoiceNote({ ...file, durationMs });
  return prepareAlbum(files, caption);
}
