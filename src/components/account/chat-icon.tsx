import Svg, { Path } from 'react-native-svg';
import { C } from '@/theme/tokens';

interface Props {
  size?: number;
  strokeWidth?: number;
}

/** A round speech balloon whose tail points to the lower left. */
export function ChatIcon({ size = 17, strokeWidth = 1.8 }: Props) {
  return (
    <Svg width={size} height={size} viewBox="0 0 24 24">
      <Path
        d="M8.07 19.37 3.4 20.6 4.74 16.26A8.8 8.8 0 1 1 8.07 19.37Z"
        fill="none"
        stroke={C.white}
        strokeLinecap="round"
        strokeLinejoin="round"
        strokeWidth={strokeWidth}
      />
    </Svg>
  );
}
