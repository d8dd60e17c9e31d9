import { NavigationContext } from 'expo-router/react-navigation';
import { use, useEffect, useEffectEvent } from 'react';
import { onBackButton } from '@/platform/input/back-button';

/**
 * While `active`, the system's back button calls `onBack` instead of closing the screen. Does
 * nothing on a page that is covered by another one.
 */
export function useBackPress(active: boolean, onBack: () => void): void {
  const back = useEffectEvent(onBack);
  // Components outside of all pages have no navigation context.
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
