import { useLayoutEffect, useRef } from 'react';

/** Whether the screen is still there: what comes later must not lead anywhere. */
export function useIsOpen(): () => boolean {
  const isOpen = useRef(false);
  // Other effects end a moment after the screen, and what came in between would be told to nobody.
  useLayoutEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return () => isOpen.current;
}
