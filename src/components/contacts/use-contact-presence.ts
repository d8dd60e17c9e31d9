import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { type Did, type DidHex, didHex, didsIn } from '@/lib/did';
import {
  loadPresenceMany,
  type PeerPresence,
  PRESENCE_POLL_MS,
  presenceSnapshot,
} from '@/services/store/peer-presence';

const NOBODY: ReadonlyMap<DidHex, PeerPresence> = new Map();

/** Which of these people are online. Updates while the screen is visible. */
export function useContactPresence(dids: readonly Did[]): ReadonlyMap<DidHex, PeerPresence> {
  const [presence, setPresence] = useState(NOBODY);
  const list = dids.join(',');

  useFocusEffect(
    useCallback(() => {
      if (!list) return;
      const people = didsIn(list);
      async function pull(): Promise<void> {
        // If the request fails, the last known state is shown.
        await loadPresenceMany(people).catch(() => {});
        setPresence(knownPresence(people));
      }
      void pull();
      const timer = setInterval(pull, PRESENCE_POLL_MS);
      return () => clearInterval(timer);
    }, [list]),
  );

  return presence;
}

const knownPresence = (dids: readonly Did[]) =>
  new Map(
    dids.flatMap((did) => {
      const known = presenceSnapshot(did);
      return known ? [[didHex(did), known] as const] : [];
    }),
  );
