import { useRef, useState } from 'react';
import { PIN_LENGTH } from '@/services/app-lock/lock-policy';

/** Collects the digits of a PIN. `onFull` gets the complete PIN, and has to call `clear`. */
export function usePinEntry(onFull: (pin: string) => void) {
  // The digits are in a ref, because two presses can arrive before the next rendering.
  const typed = useRef('');
  const [filled, setFilled] = useState(0);

  function change(pin: string): void {
    typed.current = pin;
    setFilled(pin.length);
  }

  return {
    filled,

    addDigit(digit: string): void {
      if (typed.current.length === PIN_LENGTH) return;
      change(typed.current + digit);
      if (typed.current.length === PIN_LENGTH) onFull(typed.current);
    },

    removeDigit: (): void => change(typed.current.slice(0, -1)),
    clear: (): void => change(''),
  };
}
