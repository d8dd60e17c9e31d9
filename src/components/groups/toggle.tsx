import type { StyleProp, ViewStyle } from 'react-native';
import { SwitchBase, type SwitchProps } from '@/components/ui/switch-base';
import { C } from '@/theme/tokens';

interface Props extends SwitchProps {
  size?: keyof typeof LOOKS;
  /** Style of the track in which the switch's knob moves. */
  style?: StyleProp<ViewStyle>;
}

/** The switch used on the group screens. */
export function Toggle({ size = 'regular', ...props }: Props) {
  return <SwitchBase {...props} look={LOOKS[size]} />;
}

const COMMON = { trackOn: C.inkAccent, disabledOpacity: 0.5 };

const LOOKS = {
  regular: { ...COMMON, width: 44, height: 26, radius: 12, thumb: 20, trackOff: C.switchOff },
  compact: { ...COMMON, width: 34, height: 20, radius: 10, thumb: 14, trackOff: C.dividerAlt },
};
