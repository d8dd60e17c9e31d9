import { type ComponentType, lazy, Suspense } from 'react';
import { View } from 'react-native';
import { ConfColors } from '@/theme/call-design';

type CallScreens = typeof import('./call-screens');

/** Fetches a screen when it is first opened: whoever never calls needs nothing of calls. */
export function lazyCallScreen(pick: (screens: CallScreens) => ComponentType): ComponentType {
  const Screen = lazy(async () => ({ default: pick(await import('@/boot/calls')) }));
  return function CallRoute() {
    return (
      <Suspense fallback={<View style={{ backgroundColor: ConfColors.bg, flex: 1 }} />}>
        <Screen />
      </Suspense>
    );
  };
}
