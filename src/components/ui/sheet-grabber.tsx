import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { C, R } from '@/theme/tokens';

/** The short bar at the top of a sheet. */
export const SheetGrabber = ({ style }: { style?: StyleProp<ViewStyle> }) => (
  <View style={[styles.bar, style]} />
);

const styles = StyleSheet.create({
  bar: {
    alignSelf: 'center',
    backgroundColor: C.sheetGrabber,
    borderRadius: R.pill,
    height: 4,
    width: 36,
  },
});
