import { useCallback, useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import {
  getVersion,
  observePresence,
  peerPresenceLabel,
  presenceSnapshot,
  subscribeVersion,
} from './peer-presence';

/**
 * Redraws the screen when anybody's presence may have changed. For lists, which read
 * `presenceSnapshot` for each person.
 */
export const usePresenceVersion = (): number => useSyncExternalStore(subscribeVersion, getVersion);

/**
 * Tells whether a person is online, and asks the store again and again as long as the component is
 * mounted. The caller has to translate the label.
 */
export function usePeerPresence(did?: Did): { online: boolean; label: string } {
  // The function must stay the same, because a new one would restart the polling.
  const subscribe = useCallback(
    (redraw: () => void) => (did ? observePresence(did, redraw) : () => {}),
    [did],
  );
  const seen = useSyncExternalStore(subscribe, () => (did ? presenceSnapshot(did) : undefined));
  const { coarse, visible } = seen ?? { coarse: 'unspecified', visible: false };
  return { online: visible && coarse === 'online', label: peerPresenceLabel(coarse, visible) };
}
