import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import type { Text } from 'react-native';

/**
 * Calls `fit` before a new text is seen, and again when its line gets another width or is shown
 * again, or when a font has been loaded, which changes the text's width. Returns the text's `ref`.
 */
export function useFit(fit: (whole: HTMLElement) => void, text: ReactNode) {
  const whole = useRef<Text>(null);
  /** The width of the line for which `fit` was called last. */
  const fittedWidth = useRef<number>(null);

  const refit = useEffectEvent(() => {
    const element = elementOf(whole.current);
    if (!element) return;
    fittedWidth.current = lineOf(element).offsetWidth;
    fit(element);
  });
  useLayoutEffect(() => refit(), [text]);
  useEffect(() => {
    const element = elementOf(whole.current);
    if (!element) return;
    const line = lineOf(element);
    // `onLayout` would come some frames later, and people would see the text jump.
    const widths = new ResizeObserver(() => {
      if (line.offsetWidth !== fittedWidth.current) refit();
    });
    widths.observe(line);
    const onFont = () => refit();
    document.fonts.addEventListener('loadingdone', onFont);
    return () => {
      widths.disconnect();
      document.fonts.removeEventListener('loadingdone', onFont);
    };
  }, []);
  return whole;
}

const elementOf = (text: Text | null) => text as unknown as HTMLElement | null;

/** A text is a line itself, or a part of one. */
const lineOf = (element: HTMLElement): HTMLElement => element.closest('div') ?? element;
