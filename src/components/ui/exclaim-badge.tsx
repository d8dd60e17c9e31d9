import { View } from 'react-native';
import { C } from '@/theme/tokens';

interface Props {
  size?: number;
  color?: string;
}

/** Marks a translation, or the download of a language pack, that has failed. */
export function ExclaimBadge({ size = 16, color = C.danger }: Props) {
  const unit = size / 16;
  const bar = { backgroundColor: C.white, borderRadius: unit, width: 2 * unit };
  return (
    <View
      style={{
        alignItems: 'center',
        backgroundColor: color,
        borderRadius: size / 2,
        gap: unit,
        height: size,
        justifyContent: 'center',
        width: size,
      }}
    >
      <View style={[bar, { height: 5 * unit }]} />
      <View style={[bar, { height: 2 * unit }]} />
    </View>
  );
}
