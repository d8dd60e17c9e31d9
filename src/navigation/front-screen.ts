import { useFocusEffect } from 'expo-router';
import { useCallback, useRef, useState } from 'react';

/**
 * Lets a screen that navigates by itself, for example after a wait, do so only while it is in
 * front. Otherwise it would close the screen above it.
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
    /** Runs `lead`, which opens or closes a page, only if the screen is still in front. */
    ifInFront(lead: () => void): void {
      if (isInFront.current) lead();
    },
    /** Runs `lead` at once if the screen is in front, otherwise when the user comes back to it. */
    whenInFront(lead: () => void): void {
      if (isInFront.current) lead();
      else awaited.current = lead;
    },
  }));
  return operations;
}
