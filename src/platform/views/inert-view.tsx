import type { ComponentProps } from 'react';
import { View } from 'react-native';

/** A view whose content can only be looked at: it ignores touches, and screen readers skip it. */
export const InertView = (props: ComponentProps<typeof View>) => (
  <View {...props} aria-hidden pointerEvents="none" />
);
