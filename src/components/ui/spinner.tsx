import { ActivityIndicator, type StyleProp, View, type ViewStyle } from 'react-native';
import { useT } from '@/i18n/i18n';
import { C } from '@/theme/tokens';

interface Props {
  size?: 'small' | 'large';
  color?: string;
  style?: StyleProp<ViewStyle>;
}

/** The system's own activity indicator, in the app's colour. */
export function Spinner({ size = 'small', color = C.inkAccent, style }: Props) {
  return (
    <ActivityIndicator aria-label={useT()('加载中…')} size={size} color={color} style={style} />
  );
}

export const CentredSpinner = () => (
  <View style={{ flex: 1, justifyContent: 'center' }}>
    <Spinner />
  </View>
);
