import { NavigationContext } from 'expo-router/react-navigation';
import { use, useEffect, useEffectEvent } from 'react';
import { onBackButton } from '@/platform/input/back-button';

/**
 * While `active`, the system's back button only calls `onBack`: the screen below stays. A page that
 * lies below another one isn't asked.
 */
export function useBackPress(active: boolean, onBack: () => void): void {
  const back = useEffectEvent(onBack);
  // What lies around all pages has none.
  const page = use(NavigationContext);
  const isInFront = useEffectEvent(() => page?.isFocused() ?? true);
  useEffect(() => {
    if (!active) return;
    return onBackButton(
      () => back(),
      () => isInFront(),
    );
  }, [active]);
}
