import { useEffect, useRef } from 'react';

/** Whether the screen is still there: what comes later must not lead anywhere. */
export function useIsOpen(): () => boolean {
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return () => isOpen.current;
}
