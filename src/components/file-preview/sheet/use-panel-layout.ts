import { useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useKeyboard } from '@/hooks/use-keyboard';
import { usePageWidth } from '@/hooks/use-page-width';
import { keyboard } from '@/platform/input/keyboard';

interface Measured {
  /** The window and the place in it: after a turn of the phone all is different. */
  viewport: string;
  height: number;
  /** Without a keyboard. */
  fullHeight: number;
}

/** Where the preview's panel stands, and what the keyboard takes of it. */
export function usePanelLayout() {
  const width = usePageWidth();
  const { height: windowHeight } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  const { keyboardHeight, keyboardShown } = useKeyboard({ syncFinalState: true });
  const [measured, setMeasured] = useState<Measured>();

  const top = Math.max(insets.top + 3, 24);
  const wholeHeight = Math.max(0, windowHeight - top);
  const viewport = `${width}:${windowHeight}:${top}`;
  const known = measured?.viewport === viewport ? measured : undefined;

  return {
    ...{ top, width, keyboardHeight, keyboardShown, bottomInset: insets.bottom },
    height: known?.height || wholeHeight,
    fullHeight: known?.fullHeight || wholeHeight,
    /** How far the panel slides. */
    travel: windowHeight + insets.top,
    measure(height: number): void {
      const isWhole = !keyboardShown && !keyboard.isVisible();
      const fullHeight = isWhole ? height : (known?.fullHeight ?? wholeHeight);
      setMeasured({ viewport, height, fullHeight });
    },
  };
}

export type PanelLayout = ReturnType<typeof usePanelLayout>;
