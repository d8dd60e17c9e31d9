import { useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useKeyboard } from '@/hooks/use-keyboard';
import { usePageWidth } from '@/hooks/use-page-width';
import { keyboard } from '@/platform/input/keyboard';

interface Measured {
  /**
   * Identifies the window's size and the panel's position. A measurement is only valid for the same
   * value, which changes when the phone is rotated.
   */
  viewport: string;
  height: number;
  /** The panel's height without a keyboard. */
  fullHeight: number;
}

/** Size and position of the preview's panel, and the height of the keyboard. */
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
    /** How far the panel slides as long as its height hasn't been measured. */
    travel: windowHeight + insets.top,
    measure(height: number): void {
      const isWhole = !keyboardShown && !keyboard.isVisible();
      const fullHeight = isWhole ? height : (known?.fullHeight ?? wholeHeight);
      setMeasured({ viewport, height, fullHeight });
    },
  };
}

export type PanelLayout = ReturnType<typeof usePanelLayout>;
