import { use, useEffect, useState } from 'react';
import { CoveredPages } from '@/components/ui/page-modal';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { GalleryPicture } from './gallery-picture';
import { ImageViewerModal, type RenderPageArgs } from './image-viewer';
import { useIdentityGeneration } from './use-decrypted-media';
import type { VideoPlace } from './video/use-video-place';
import { VideoPage } from './video-page';

interface Props {
  items: readonly MediaItem[];
  /** Index of the item that is shown first. */
  start: number;
  source: {
    /**
     * Tells with which identity the gallery was opened. The gallery disappears when the identity
     * changes.
     */
    generation: number;
    /** Address of the file that is shown first, if it is known. */
    uri?: string;
  };
  /** For each item that this device has sent: the address of its own copy of the file. */
  localUris?: readonly (string | undefined)[];
  /**
   * The address of each picture's file, or null if it isn't on this device. Given if the album
   * downloads its pictures together. The gallery then downloads none.
   */
  cachedUris?: readonly (string | null)[];
  autoDownloadImages?: boolean;
  onClose: () => void;
}

/** The picture or video on the screen. This state survives a call that covers the gallery. */
interface Visit {
  index: number;
  interrupted: boolean;
  place: VideoPlace;
}

const visit = (index: number): Visit => ({ index, interrupted: false, place: { current: 0 } });

const isVideo = ({ mime }: MediaItem) => mime.startsWith('video/');

/** Shows pictures and videos one by one, over the whole screen. */
export function MediaGalleryModal(props: Props) {
  const { items, start, source, localUris, cachedUris, autoDownloadImages = true } = props;
  const generation = useIdentityGeneration();
  const [{ index: current, interrupted, place }, setVisit] = useState(() => visit(start));
  const [loaded, setLoaded] = useState<ReadonlySet<number>>(NONE);
  const isCovered = use(CoveredPages);
  useEffect(() => {
    if (isCovered) setVisit((now) => ({ ...now, interrupted: true }));
  }, [isCovered]);
  if (generation !== source.generation) return null;

  const item = items[current];
  // The picture on the screen loads first. The pages next to it wait until it is there.
  const isWaiting = autoDownloadImages && !!item && !isVideo(item) && !loaded.has(current);

  function drawPage(view: RenderPageArgs) {
    const { index, active, nearby } = view;
    const item = items[index];
    if (!item) return null;
    const knownUri = (index === start ? source.uri : undefined) ?? cachedUris?.[index] ?? undefined;
    if (isVideo(item)) {
      const localUri = knownUri ?? localUris?.[index];
      return <VideoPage {...{ item, localUri, view, interrupted, place }} />;
    }
    return (
      <GalleryPicture
        {...{ item, knownUri, view }}
        localUri={localUris?.[index]}
        loads={!cachedUris && nearby && (active || !isWaiting)}
        autoDownload={autoDownloadImages}
        onLoaded={() => setLoaded((before) => new Set([...before, index]))}
      />
    );
  }

  return (
    <ImageViewerModal
      visible
      // The index is the only key that lasts: a picture that the user sends gets its reference only
      // when its upload ends, which may happen while it is on the screen.
      pages={items.map((_, index) => ({ key: String(index) }))}
      start={current}
      onClose={props.onClose}
      onPageChange={(index) => setVisit(visit(index))}
      renderPage={drawPage}
    />
  );
}

const NONE: ReadonlySet<number> = new Set();
