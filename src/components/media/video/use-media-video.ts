import { useEffect, useState, useSyncExternalStore } from 'react';
import { useLasting } from '@/lib/use-lasting';
import { type MediaItem, mediaItemKey } from '@/services/chat/codecs/media-items';
import * as access from '@/services/media/access/video-access';
import { createVideoOpening, type VideoOpeningPorts } from './video-opening';

interface Options extends Pick<VideoOpeningPorts, 'player' | 'isPage'> {
  video: MediaItem;
  localUri?: string;
  onOpen?: (uri: string) => void;
  active: boolean;
  recheckKey?: number;
}

/** State and actions of one video. It can't switch to another video: that needs a new component. */
export function useMediaVideo({ video, localUri, onOpen, active, recheckKey, ...fixed }: Options) {
  const latest = useLasting({
    video: () => video,
    localUri: () => localUri,
    onOpen: (uri: string) => onOpen?.(uri),
  });
  const [opening] = useState(() => createVideoOpening({ access, ...latest, ...fixed }));
  const key = mediaItemKey(video);
  useEffect(() => opening.follow(), [opening]);
  useEffect(() => opening.checkAgain(), [opening, key, localUri, recheckKey]);
  useEffect(() => opening.setActive(active), [opening, active]);
  const { state, ...actions } = opening;
  return { ...useSyncExternalStore(state.subscribe, state.get), ...actions };
}
