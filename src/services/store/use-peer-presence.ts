import { useCallback, useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import {
  getVersion,
  observePresence,
  peerPresenceLabel,
  presenceSnapshot,
  subscribeVersion,
} from './peer-presence';

/** For screens that read `presenceSnapshot` for a list. */
export const usePresenceVersion = (): number => useSyncExternalStore(subscribeVersion, getVersion);

/** Keeps asking while the screen is shown. The label still has to be translated. */
export function usePeerPresence(did?: Did): { online: boolean; label: string } {
  // A new function would end the polling and begin it anew.
  const subscribe = useCallback(
    (redraw: () => void) => (did ? observePresence(did, redraw) : () => {}),
    [did],
  );
  const seen = useSyncExternalStore(subscribe, () => (did ? presenceSnapshot(did) : undefined));
  const { coarse, visible } = seen ?? { coarse: 'unspecified', visible: false };
  return { online: visible && coarse === 'online', label: peerPresenceLabel(coarse, visible) };
}
