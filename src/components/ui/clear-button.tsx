import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { IconClearCircle20 } from '@/components/icons';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';

export const CLEAR_BTN_SIZE = 20;

interface Props {
  onPress: () => void;
  style?: StyleProp<ViewStyle>;
}

export function ClearButton({ onPress, style }: Props) {
  const t = useT();
  return (
    <Pressable
      role="button"
      aria-label={t('清除')}
      hitSlop={8}
      onPress={onPress}
      style={[styles.box, style]}
    >
      <IconClearCircle20 size={CLEAR_BTN_SIZE} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  box: {
    alignItems: 'center',
    height: CLEAR_BTN_SIZE,
    justifyContent: 'center',
    width: CLEAR_BTN_SIZE,
  },
});
