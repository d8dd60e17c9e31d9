import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect } from 'react';

/**
 * Calls `fit` before a new text is seen, and again when a font has been loaded, which changes the
 * text's width.
 */
export function useFit(fit: () => void, text: ReactNode): void {
  const fitAgain = useEffectEvent(fit);
  useLayoutEffect(() => fitAgain(), [text]);
  useEffect(() => {
    const refit = () => fitAgain();
    document.fonts.addEventListener('loadingdone', refit);
    return () => document.fonts.removeEventListener('loadingdone', refit);
  }, []);
}
