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
  /** Of an own picture. */
  localUri?: string;
  onOpen: (uri: string) => void;
  onLongPress?: () => void;
  /** The message is on its way, and tells so itself. */
  transferring?: boolean;
  /** Where an album fetches all its pictures together. */
  sharedDownload?: Pick<DecryptedMediaState, 'uri' | 'onError'>;
  /** Another number: the picture may have come to this device by other ways. */
  look?: number;
  /** Beside the tile. */
  renderViewer?: (uri: string) => ReactNode;
  /** Over a picture that is at rest. */
  children?: ReactNode;
}

/** Fills its parent with a picture. One that would have to be fetched waits for a press. */
export function MediaImageTile({
  item,
  contentFit = 'contain',
  localUri,
  onOpen,
  onLongPress,
  transferring = false,
  sharedDownload,
  look,
  renderViewer,
  children,
}: Props) {
  const t = useT();
  const own = useDecryptedMedia(
    sharedDownload ? undefined : item.ref,
    sharedDownload ? undefined : localUri,
    { autoDownload: false, look },
  );
  const { uri, onError } = sharedDownload ?? own;
  const { progress, failed } = own;
  const thumbnail = useSmallPicture(uri ? undefined : item.thumbnail);
  const shown = uri ?? thumbnail.uri;
  const isRemote = !!item.ref?.sha256;

  function press(): void {
    if (progress !== undefined) return;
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
      {/* Beside the picture: in the browser it is another element once it can be pressed. */}
      <Pressable
        role={transferring ? undefined : 'button'}
        tabIndex={transferring ? -1 : 0}
        aria-label={transferring ? undefined : t(uri ? '图片' : '下载')}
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
          downloadSize={uri || !isRemote ? undefined : formatBytes(item.ref?.size)}
        />
      )}
      {!transferring && progress === undefined && !failed && children}
      {uri && renderViewer?.(uri)}
    </>
  );
}
