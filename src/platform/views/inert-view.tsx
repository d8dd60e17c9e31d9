import type { ComponentProps } from 'react';
import { View } from 'react-native';

/** Only to look at: neither a press, nor the keyboard, nor a screen reader gets inside. */
export const InertView = (props: ComponentProps<typeof View>) => (
  <View {...props} aria-hidden pointerEvents="none" />
);
