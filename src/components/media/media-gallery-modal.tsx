import { useState } from 'react';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { GalleryPicture } from './gallery-picture';
import { ImageViewerModal, type RenderPageArgs } from './image-viewer';
import { useIdentityGeneration } from './use-decrypted-media';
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

const isVideo = ({ mime }: MediaItem) => mime.startsWith('video/');

/** Pictures and videos one after another, over the whole screen. */
export function MediaGalleryModal(props: Props) {
  const { items, start, source, localUris, cachedUris, autoDownloadImages = true } = props;
  const generation = useIdentityGeneration();
  const [current, setCurrent] = useState(start);
  const [loaded, setLoaded] = useState<ReadonlySet<number>>(NONE);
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
      return <VideoPage item={item} localUri={knownUri ?? localUris?.[index]} view={view} />;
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
      start={start}
      onClose={props.onClose}
      onPageChange={setCurrent}
      renderPage={drawPage}
    />
  );
}

const NONE: ReadonlySet<number> = new Set();
