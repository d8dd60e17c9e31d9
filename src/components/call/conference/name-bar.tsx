import { type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { IconCallMicOff30, IconCallMicOn30 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { T } from '@/theme/tokens';

interface Props {
  name: string;
  micOn: boolean;
  color: string;
  style: StyleProp<ViewStyle>;
  textStyle?: StyleProp<TextStyle>;
}

/** A member's name and microphone, at the bottom edge of their picture. */
export function NameBar({ name, micOn, color, style, textStyle = T.captionMedium }: Props) {
  const Mic = micOn ? IconCallMicOn30 : IconCallMicOff30;
  return (
    <View style={[styles.bar, style]}>
      <Mic size={ConfMetrics.rowIcon} color={color} />
      <AppText raw numberOfLines={1} style={[textStyle, styles.name, { color }]}>
        {name}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    backgroundColor: ConfColors.videoNameBar,
    bottom: 0,
    flexDirection: 'row',
    left: 0,
    position: 'absolute',
    right: 0,
  },
  name: { flex: 1 },
});
