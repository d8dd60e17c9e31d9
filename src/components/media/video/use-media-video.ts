import { useEffect, useState, useSyncExternalStore } from 'react';
import { useLasting } from '@/lib/use-lasting';
import * as access from '@/services/media/access/video-access';
import { createVideoOpening, type VideoOpeningPorts } from './video-opening';

interface Options extends Pick<VideoOpeningPorts, 'localUri' | 'player' | 'isPage'> {
  video: ReturnType<VideoOpeningPorts['video']>;
  onOpen?: (uri: string) => void;
  active: boolean;
}

/** For one video and one file of it: another one needs another component. */
export function useMediaVideo({ video, onOpen, active, ...fixed }: Options) {
  const latest = useLasting({ video: () => video, onOpen: (uri: string) => onOpen?.(uri) });
  const [opening] = useState(() => createVideoOpening({ access, ...latest, ...fixed }));
  useEffect(() => opening.follow(), [opening]);
  useEffect(() => opening.setActive(active), [opening, active]);
  const { state, ...actions } = opening;
  return { ...useSyncExternalStore(state.subscribe, state.get), ...actions };
}
