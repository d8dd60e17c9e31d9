import { useLayoutEffect, useRef } from 'react';

/**
 * Returns a function that tells whether the screen is still open. Work that finishes after it has
 * closed must not navigate.
 */
export function useIsOpen(): () => boolean {
  const isOpen = useRef(false);
  // A layout effect, because other effects are cleaned up a moment after the screen has closed.
  // Work that ends in between would find the screen still open.
  useLayoutEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return () => isOpen.current;
}
