import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { keepPageFor } from '@/platform/keep-page';
import type { MessageRowId } from '@/services/chat/chat-records';
import { isMediaPayload, mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';
import { isSequenceNumber } from '@/services/chat/message-payload';
import { conversationById } from '@/services/chat/messages/in-memory';
import { reasonOf } from '@/services/chat/messages/text-delivery';
import { isStorageFullError } from '@/services/media/transfer/transfer-storage';
import { prepareAlbum } from './album-media-send';
import { completeMediaFrame } from './media-frame-completion';
import type { MediaOutgoingPorts, MediaSendResult } from './media-outgoing-types';
import { createMediaRowActions } from './media-row-actions';
import { createMediaSends, type MediaSend } from './media-send';
import { createMessageResend } from './message-resend';
import type { Prepare, PreparedMedia } from './prepared-media';
import { prepareFile, prepareVoiceNote } from './single-media-send';

type Commands = Pick<MessageCommands, 'sendMediaMessage' | 'sendAlbumMessage' | 'resend'>;

/**
 * Sends pictures, videos, voice notes and files:
 *
 *   small enough? ──> copied ──> on screen ──> uploaded
 *     └─ no: the caller is told                    │
 *        confirmed <── relay <── the message contains the addresses
 *
 * If anything fails after the message is on screen, it is marked as failed, and `resend` continues
 * where the attempt stopped.
 */
export function createMediaOutgoing(state: MessageState, ports: MediaOutgoingPorts) {
  const { texts, fileTasks } = ports;
  const beginSend = createMediaSends(state, ports);
  const rows = createMediaRowActions(state, ports);

  async function upload(
    send: MediaSend,
    media: PreparedMedia,
    begunSending: number,
  ): Promise<void> {
    const saved = send.save();
    keepPageFor(saved);
    await saved;
    trace('media.retained', { id: send.id, ms: serverTimeNow() - begunSending });
    const sender = await ports.loadSender();
    send.requireMessage();
    const text = await media.upload?.(sender, {
      ...{ id: send.id, owner: send.owner, signal: send.task.signal },
      onProgress: eachPercent((progress) => send.change({ progress })),
    });
    await completeMediaFrame(send, text ?? media.text);
  }

  async function publish(send: MediaSend, begunSending: number): Promise<void> {
    const { id, conversationId } = send;
    const { text, mediaSendSeq: reuseSeq } = send.requireMessage();
    const conversation = conversationById(state, conversationId);
    if (!conversation) return;
    const begun = serverTimeNow();
    trace('media.publish_start', { id, ms: begun - begunSending });
    try {
      const { rowId, confirmation } = await texts.publish({ conversation, id, text, reuseSeq });
      if (!send.find()) return;
      trace('media.publish_ok', { id, ms: serverTimeNow() - begun });
      texts.confirm({ conversation, id }, rowId, confirmation);
    } catch (error) {
      const { sentSeq } = Object(error);
      if (send.find() && isSequenceNumber(sentSeq)) {
        send.change({ mediaSendSeq: sentSeq });
        await send.save().catch(logFailure('[chat] 写库失败:'));
      }
      throw error;
    }
  }

  async function run(send: MediaSend, media: PreparedMedia): Promise<void> {
    const { id } = send;
    const begun = serverTimeNow();
    const fail = (stage: 'upload' | 'publish', reason: string) => {
      console.warn('[chat] 媒体发送失败:', { id, stage, ms: serverTimeNow() - begun, reason });
      send.fail(reason);
    };
    try {
      const { text } = send.requireMessage();
      if (isUploaded(text)) {
        trace('media.resume_uploaded', { id });
        await completeMediaFrame(send, text);
      } else {
        await upload(send, media, begun);
      }
    } catch (error) {
      const message = messageOf(error);
      return fail('upload', message ? t('上传失败: {message}', { message }) : t('上传失败'));
    }
    await publish(send, begun).catch((error) => fail('publish', reasonOf(error)));
  }

  /**
   * Begins to send media, and resolves when the message is on screen. With an id, that message is
   * sent again.
   */
  async function start(
    conversationId: string,
    prepare: Prepare,
    id?: MessageRowId,
  ): Promise<MediaSendResult> {
    if (!conversationById(state, conversationId)) return { ok: false, reason: 'unavailable' };
    const send = beginSend(conversationId, id);
    const { task } = send;
    try {
      await task.turn;
      const media = await prepare(send);
      if ('ok' in media) {
        task.finish();
        return media;
      }
      if (id) send.requireMessage();
      else send.requireCurrent();
      ports.reviveConvOnSend(conversationId);
      send.show(media.text, media.files);
      void run(send, media).finally(task.finish);
      return { ok: true };
    } catch (error) {
      task.finish();
      const { code } = Object(error);
      const details = { messageId: send.id, code, message: messageOf(error) };
      console.warn('[chat] 保留待发送源文件失败:', details);
      return { ok: false, reason: isStorageFullError(error) ? 'no-space' : 'unavailable' };
    }
  }

  const commands: Commands = {
    async sendMediaMessage(conversationId, uri, mime, w, h, meta = {}) {
      const { kind = 'image', durationMs, name, caption } = meta;
      const prepare = {
        image: () => prepareAlbum([{ uri, mime, w, h }]),
        video: () => prepareAlbum([{ uri, mime, w, h, durationMs: durationMs ?? 0 }]),
        voice: () => prepareVoiceNote({ uri, mime, durationMs }),
        file: () => prepareFile({ uri, mime, name, caption }),
      }[kind];
      return start(conversationId, prepare());
    },

    async sendAlbumMessage(conversationId, items, caption) {
      if (items.length === 0) return { ok: false, reason: 'unavailable' };
      return start(conversationId, prepareAlbum(items, caption));
    },

    resend: createMessageResend(state, ports, { start, rows }),
  };

  return {
    ...rows,
    ...commands,

    /**
     * Sends media that are already uploaded, for example when a message is forwarded. Returns false
     * if the text describes no media.
     */
    sendExistingMedia(conversationId: string, text: string): boolean {
      if (!isMediaPayload(text)) return false;
      if (isUploaded(text)) {
        void start(conversationId, async () => ({ text, files: {} }));
      } else {
        const details = { convId: conversationId, code: 'MEDIA_UPLOAD_INCOMPLETE' };
        console.warn('[chat] reject_incomplete_media_forward', details);
      }
      return true;
    },

    isMediaInFlight: (owner: Did | null, conversationId: string, id: MessageRowId): boolean =>
      fileTasks.isSending(owner, conversationId, id),
  };
}

/** Whether all files that a message's text describes are uploaded, so that it may be sent. */
function isUploaded(text: string): boolean {
  const frame = parseMedia(text);
  return frame !== null && mediaFrameReady(frame);
}

/**
 * Reports each full percent of an upload once, but at most 99, because the message is only sent
 * afterwards.
 */
function eachPercent(tell: (progress: number) => void) {
  let reached = 0;
  return (progress: number): void => {
    const percent = Math.min(99, Math.round(progress * 100));
    if (percent <= reached) return;
    reached = percent;
    tell(percent / 100);
  };
}
