import { View } from 'react-native';
import { C } from '@/theme/tokens';

export const BANG_H = 14.592;

interface Props {
  /** Height in points. */
  h?: number;
  color?: string;
}

/** An exclamation mark for something that failed. */
export function FailBang({ h = BANG_H, color = C.white }: Props) {
  const scale = h / BANG_H;
  const width = 2.926 * scale;
  const bar = { backgroundColor: color, borderRadius: width / 2, width };
  return (
    <View style={{ alignItems: 'center', gap: 2 * scale }}>
      <View style={[bar, { height: 9.6 * scale }]} />
      <View style={[bar, { height: 3 * scale }]} />
    </View>
  );
}
