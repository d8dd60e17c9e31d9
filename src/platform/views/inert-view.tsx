import type { ComponentProps } from 'react';
import { View } from 'react-native';

/**
 * Its content is only for looking at: it can't be pressed, focused or reached by screen readers.
 */
export const InertView = (props: ComponentProps<typeof View>) => (
  <View {...props} aria-hidden pointerEvents="none" />
);
