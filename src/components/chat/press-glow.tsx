import { useId } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import Svg, { Circle, Defs, RadialGradient, Stop } from 'react-native-svg';
import { C } from '@/theme/tokens';

interface Props {
  size?: number;
  style?: StyleProp<ViewStyle>;
}

export function PressGlow({ size = 58, style }: Props) {
  const id = `glow-${useId().replace(/[^A-Za-z0-9]/g, '')}`;
  const stop = { stopColor: C.brandFrom };
  return (
    <Svg height={size} style={[{ pointerEvents: 'none' }, style]} width={size}>
      <Defs>
        <RadialGradient cx="50%" cy="50%" id={id} r="50%">
          <Stop offset={0} stopOpacity={0.16} {...stop} />
          <Stop offset={0.5} stopOpacity={0.07} {...stop} />
          <Stop offset={1} stopOpacity={0} {...stop} />
        </RadialGradient>
      </Defs>
      <Circle cx={size / 2} cy={size / 2} fill={`url(#${id})`} r={size / 2} />
    </Svg>
  );
}
