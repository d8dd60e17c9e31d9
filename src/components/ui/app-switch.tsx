import { C } from '@/theme/tokens';
import { SwitchBase, type SwitchProps } from './switch-base';

interface Props extends SwitchProps {
  trackOn?: string;
  trackOff?: string;
}

export function AppSwitch({ trackOn = C.inkAccent, trackOff = C.switchOff, ...props }: Props) {
  return <SwitchBase {...props} look={{ ...LOOK, trackOn, trackOff }} />;
}

const LOOK = { width: 44, height: 26, radius: 13, thumb: 22, disabledOpacity: 0.4 };
