import { useEffect, useState } from 'react';
import { keyboard } from '@/platform/input/keyboard';

interface Options {
  /** Updates the height not only before the keyboard moves, but also when it has stopped. */
  syncFinalState?: boolean;
}

export function useKeyboard({ syncFinalState = false }: Options = {}) {
  const [keyboardHeight, setKeyboardHeight] = useState(0);

  useEffect(() => {
    const events = syncFinalState
      ? (['willShow', 'willHide', 'didShow', 'didHide'] as const)
      : (['willShow', 'willHide'] as const);
    const stops = events.map((event) => keyboard.on(event, setKeyboardHeight));
    return () => {
      for (const stop of stops) stop();
    };
  }, [syncFinalState]);

  return { keyboardHeight, keyboardShown: keyboardHeight > 0 };
}
