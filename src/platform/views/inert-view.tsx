import type { ComponentProps } from 'react';
import { View } from 'react-native';

/**
 * A view whose content can only be looked at: it can't be pressed, focused or reached by screen
 * readers.
 */
export const InertView = (props: ComponentProps<typeof View>) => (
  <View {...props} aria-hidden pointerEvents="none" />
);
