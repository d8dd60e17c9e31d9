import { useLayoutEffect, useRef } from 'react';

/**
 * Returns a function that tells whether the screen is still open. Work that finishes after it has
 * closed must not navigate.
 */
export function useIsOpen(): () => boolean {
  const isOpen = useRef(false);
  // A layout effect, because the cleanup of other effects runs a moment after the screen has
  // closed. A result in between would get lost.
  useLayoutEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return () => isOpen.current;
}
