import { useEffect, useEffectEvent } from 'react';
import { formatBytes } from '@/lib/format-bytes';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { type RenderPageArgs, ZoomableImagePage } from './image-viewer';
import { useDecryptedMedia, useSmallPicture } from './use-decrypted-media';

interface Props {
  item: MediaItem;
  /** Address of the picture's file, if the opener of the gallery already has it. */
  knownUri?: string;
  localUri?: string;
  /** Whether the picture may load yet. Those beside the one on the screen have to wait for it. */
  loads: boolean;
  /** Whether the full picture is downloaded without a press. If not, only its small preview is. */
  autoDownload: boolean;
  onLoaded: () => void;
  view: RenderPageArgs;
}

export function GalleryPicture(props: Props) {
  const { item, knownUri, localUri, loads, autoDownload, view } = props;
  const ref = loads ? item.ref : undefined;
  const full = useDecryptedMedia(ref, loads ? localUri : undefined, { autoDownload });
  const preview = useSmallPicture(loads && !autoDownload ? item.thumbnail : undefined);
  const uri = full.uri ?? (full.failed ? undefined : knownUri);

  const onLoaded = useEffectEvent(props.onLoaded);
  useEffect(() => {
    if (uri) onLoaded();
  }, [uri]);

  return (
    <ZoomableImagePage
      page={{
        ...{ key: view.page.key, uri },
        previewUri: preview.uri ?? undefined,
        onPreviewError: preview.onError,
        ...{ failed: full.failed, progress: full.progress, onError: full.onError },
        onCancel: full.cancel,
        onRetry() {
          if (preview.failed) preview.retry();
          full.retry();
        },
        downloadSize: item.ref && formatBytes(item.ref.size),
      }}
      width={view.width}
      height={view.height}
      active={view.active}
      zoomed={view.active && view.locked}
      onZoomChange={view.onPagingLockChange}
    />
  );
}
