import type { ReactNode } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { MediaTransferOverlay } from '@/components/media/media-transfer-overlay';
import {
  type DecryptedMediaState,
  useDecryptedMedia,
  useSmallPicture,
} from '@/components/media/use-decrypted-media';
import { useT } from '@/i18n/i18n';
import { formatBytes } from '@/lib/format-bytes';
import { ImageView } from '@/platform/views/image-view';
import type { MediaItem } from '@/services/chat/codecs/media-items';

interface Props {
  item: MediaItem;
  contentFit?: 'contain' | 'cover';
  /** Address of the picture's file on this device, if the user has sent it. */
  localUri?: string;
  onOpen: (uri: string) => void;
  onLongPress?: () => void;
  /**
   * Whether the message still has to be sent, or its album to be downloaded. The message then shows
   * the progress, and the tile can't be opened.
   */
  transferring?: boolean;
  /**
   * The picture's part of an album's download. Given if the album loads all its pictures together.
   */
  sharedDownload?: Pick<DecryptedMediaState, 'uri' | 'onError'>;
  /** With each new number, the tile checks again whether the picture is on this device. */
  recheckKey?: number;
  /** Adds the viewer that shows the loaded picture on the whole screen. */
  renderViewer?: (uri: string) => ReactNode;
  /** Drawn over the picture, but not during a transfer or after a failed one. */
  children?: ReactNode;
}

/**
 * Fills its parent with a picture. A picture that isn't on this device is downloaded only after a
 * press.
 */
export function MediaImageTile({
  item,
  contentFit = 'contain',
  localUri,
  onOpen,
  onLongPress,
  transferring = false,
  sharedDownload,
  recheckKey,
  renderViewer,
  children,
}: Props) {
  const t = useT();
  const own = useDecryptedMedia(
    sharedDownload ? undefined : item.ref,
    sharedDownload ? undefined : localUri,
    { autoDownload: false, recheckKey },
  );
  const { uri, onError } = sharedDownload ?? own;
  const { progress, failed } = own;
  const thumbnail = useSmallPicture(uri ? undefined : item.thumbnail);
  const shown = uri ?? thumbnail.uri;
  const isRemote = !!item.ref?.sha256;

  function press(): void {
    if (progress !== undefined || failed === 'forever') return;
    if (uri) onOpen(uri);
    else if (!sharedDownload) {
      if (thumbnail.failed) thumbnail.retry();
      own.retry();
    }
  }

  return (
    <>
      {shown && (
        <ImageView
          uri={shown}
          fit={contentFit}
          onError={uri ? onError : thumbnail.onError}
          style={StyleSheet.absoluteFill}
        />
      )}
      {/*
       * The button lies over the picture instead of around it. In browsers the button becomes
       * another HTML element once the message is sent, and a picture inside it would be drawn anew.
       */}
      <Pressable
        role={transferring ? undefined : 'button'}
        tabIndex={transferring ? -1 : 0}
        aria-label={transferring ? undefined : t(uri || failed === 'forever' ? '图片' : '下载')}
        delayLongPress={280}
        onLongPress={onLongPress}
        onPress={transferring ? undefined : press}
        style={StyleSheet.absoluteFill}
      />
      {!transferring && !sharedDownload && (
        <MediaTransferOverlay
          progress={progress}
          failed={failed}
          onRetry={press}
          onCancel={progress === undefined ? undefined : own.cancel}
          onLongPress={onLongPress}
          downloadSize={uri || !isRemote ? undefined : formatBytes(item.ref?.size)}
        />
      )}
      {!transferring && progress === undefined && !failed && children}
      {uri && renderViewer?.(uri)}
    </>
  );
}
