import { useEffect, useEffectEvent } from 'react';
import { onBackButton } from '@/platform/input/back-button';

/** While `active`, the system's back button only calls `onBack`: the screen below stays. */
export function useBackPress(active: boolean, onBack: () => void): void {
  const back = useEffectEvent(onBack);
  useEffect(() => {
    if (!active) return;
    return onBackButton(() => {
      back();
      return true;
    });
  }, [active]);
}
