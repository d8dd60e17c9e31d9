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
  /** The item with which it opens. */
  start: number;
  source: {
    /** Of the identity that opened it. Nobody else sees it. */
    generation: number;
    /** A file of the first item. */
    uri?: string;
  };
  /** The sender's own files, by the place of the item. */
  localUris?: readonly (string | undefined)[];
  /** All pictures, when they are here already. */
  cachedUris?: readonly (string | null)[];
  autoDownloadImages?: boolean;
  onClose: () => void;
}

/** The page that is looked at. A call takes it off the screen, but not this. */
interface Visit {
  index: number;
  interrupted: boolean;
  place: VideoPlace;
}

const visit = (index: number): Visit => ({ index, interrupted: false, place: { current: 0 } });

const isVideo = ({ mime }: MediaItem) => mime.startsWith('video/');

/** Pictures and videos one after another, over the whole screen. */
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
  // What is looked at comes first.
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
      // An own video that is being watched gets its reference meanwhile, so that only places last.
      pages={items.map((_, index) => ({ key: String(index) }))}
      start={current}
      onClose={props.onClose}
      onPageChange={(index) => setVisit(visit(index))}
      renderPage={drawPage}
    />
  );
}

const NONE: ReadonlySet<number> = new Set();
