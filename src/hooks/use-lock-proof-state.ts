import { useRoute } from 'expo-router';
import { useEffect, useState } from 'react';
import { appLockLocked } from '@/services/app-lock/app-lock';

/**
 * For what the user is in the middle of. The app lock takes all pages off the screen, and they begin
 * anew after it: `kept`, which outlives them, holds the state of each page meanwhile.
 */
export function useLockProofState<T>(kept: Map<string, T>) {
  const key = useLockProofKey();
  const [state, setState] = useState(() => kept.get(key));
  useEffect(
    () => () => {
      if (appLockLocked() && state !== undefined) kept.set(key, state);
      else kept.delete(key);
    },
    [kept, key, state],
  );
  return [state, setState] as const;
}

/** Names the page for what outlives it. */
export function useLockProofKey(): string {
  const route = useRoute();
  // The address can change in place, and what was meant for one group must not go to the next.
  return JSON.stringify([route.key, route.params]);
}
