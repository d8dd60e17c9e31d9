import { useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';

/**
 * Helps screens that navigate by themselves, for example after a wait. If another screen is above
 * by then, that one would be closed instead.
 */
export function useFrontScreen() {
  const isInFront = useRef(false);
  const awaited = useRef<() => void>(undefined);

  useFocusEffect(
    useCallback(() => {
      isInFront.current = true;
      awaited.current?.();
      awaited.current = undefined;
      return () => {
        isInFront.current = false;
      };
    }, []),
  );

  const [operations] = useState(() => ({
    /** Runs `lead` only if the screen is still in front. */
    ifInFront(lead: () => void): void {
      if (isInFront.current) lead();
    },
    /** Runs `lead` now, or when the user comes back to the screen. */
    whenInFront(lead: () => void): void {
      if (isInFront.current) lead();
      else awaited.current = lead;
    },
  }));
  return operations;
}
