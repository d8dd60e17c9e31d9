import { StyleSheet } from 'react-native';
import { IconTranslate16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Pressable } from '@/platform/views/pressable';
import { BUBBLE_SHADOW_THEIRS } from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';

/** A button that floats above the text field and translates the draft. */
export const TranslateButton = ({ onPress }: { onPress: () => void }) => (
  <Pressable
    hitSlop={8}
    onPress={onPress}
    role="button"
    style={({ pressed }) => [styles.pill, pressed && styles.pressed]}
  >
    <IconTranslate16 size={16} color={C.white} />
    <AppText style={styles.label}>翻译</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  pill: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: 18,
    boxShadow: BUBBLE_SHADOW_THEIRS,
    flexDirection: 'row',
    gap: 4,
    height: 32,
    justifyContent: 'center',
    minWidth: 70,
    paddingHorizontal: 12,
  },
  pressed: { opacity: 0.7 },
  label: { color: C.white, fontSize: 13, fontWeight: 500, lineHeight: 18 },
});
