import { useRoute } from 'expo-router';
import { useEffect, useState } from 'react';
import { appLockLocked } from '@/services/app-lock/app-lock';

/**
 * Like `useState`, for something that the user is in the middle of. The app lock removes all pages,
 * which lose their state. The map `kept` holds this state until the page returns, so it must be
 * defined outside of the component.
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

/** A key that identifies the page, also after the app lock has removed and restored it. */
export function useLockProofKey(): string {
  const route = useRoute();
  // The parameters are part of the key because they can change while the page is open. What the
  // user typed for one group must not appear in the next.
  return JSON.stringify([route.key, route.params]);
}
