import { logFailure } from '@/lib/errors';
import { frameMedia } from '@/services/chat/codecs/media-frame';
import { FILE_MAX_BYTES, FILE_TRANSFER_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import { resolveLocalVideo } from '@/services/media/local-video';
import { removeChosenCopy } from '@/services/media/media-folders';
import { checkLocalMediaSize } from '@/services/media/media-size';
import { retainPendingFile, retainPendingSources } from '@/services/media/pending-sources';
import type { MediaSendMeta } from './media-outgoing-types';
import { copyWhileCurrent, type Prepare, placeholderRef } from './prepared-media';

interface PickedFile extends Pick<MediaSendMeta, 'name' | 'caption'> {
  uri: string;
  mime: string;
}

export const prepareVoiceNote =
  (note: { uri: string; mime: string; durationMs?: number }): Prepare =>
  async (send) => {
    const { uri, mime, durationMs } = note;
    const source = resolveLocalVideo(uri);
    const check = await checkSize(source, FILE_MAX_BYTES, 'voice');
    if (!check.ok) return check;
    const copies = await copyWhileCurrent(send, [uri], () =>
      retainPendingSources(send.owner ?? 'local', send.id, [uri], send.task.signal),
    ).catch(logFailure('[chat] 保留待发送源文件失败:'));
    if (copies) removeChosenCopy(source);
    // If the disk is too full for a copy, the recording itself is sent, so that nobody has to
    // record it again.
    const [copy = uri] = copies ?? [];
    return {
      text: frameMedia({
        ...{ ref: placeholderRef(check.size), mediaType: 'voice', mime, durationMs },
      }),
      files: { mediaUri: copy, ...(copies && { pendingMediaUris: copies }) },
      upload: (sender, options) =>
        sender.prepareVoiceFrame({ ...note, uri: resolveLocalVideo(copy) }, options),
    };
  };

export const prepareFile =
  ({ uri, mime, name, caption }: PickedFile): Prepare =>
  async (send) => {
    const source = resolveLocalVideo(uri);
    const check = await checkSize(source, FILE_TRANSFER_MAX_BYTES, 'file');
    if (!check.ok) return check;
    const { size } = check;
    const copies = await copyWhileCurrent(send, [uri], () =>
      retainPendingFile(send.owner ?? 'local', send.id, source, size, send.task.signal),
    );
    removeChosenCopy(source);
    const [copy = uri] = copies;
    return {
      text: frameMedia({
        ...{ ref: placeholderRef(size), mediaType: 'file', mime, name, caption },
      }),
      files: { mediaUri: copy, pendingMediaUris: copies },
      upload: (sender, options) =>
        sender.prepareFileFrame({ uri: resolveLocalVideo(copy), mime, name, caption }, options),
    };
  };

async function checkSize(uri: string, maxBytes: number, kind: 'voice' | 'file') {
  const check = await checkLocalMediaSize(uri, maxBytes);
  if (!check.ok) {
    console.warn('[chat] 媒体发送前大小校验失败:', { reason: check.reason, kind });
  }
  return check;
}
