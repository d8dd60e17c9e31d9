import { useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';

/**
 * For screens that lead elsewhere by themselves, as after a wait: another one may lie above them by
 * then, and would be closed in their place.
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
    /** Does nothing when the user has gone on meanwhile. */
    ifInFront(lead: () => void): void {
      if (isInFront.current) lead();
    },
    /** Waits until the user comes back to the screen. */
    whenInFront(lead: () => void): void {
      if (isInFront.current) lead();
      else awaited.current = lead;
    },
  }));
  return operations;
}
