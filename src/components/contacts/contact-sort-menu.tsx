import { Pressable, StyleSheet, View } from 'react-native';
import { IconCheck20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { PageLayer } from '@/components/ui/page-layer';
import { useBackPress } from '@/hooks/use-back-press';
import { logFailure } from '@/lib/errors';
import {
  CONTACT_SORT_MODES,
  setContactSortMode,
  useContactSortMode,
} from '@/state/contact-sort-mode';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  visible: boolean;
  /** The distance from the top of the window to the menu. */
  top: number;
  onClose: () => void;
}

/** The menu for choosing the order of the contacts. */
export function ContactSortMenu({ visible, top, onClose }: Props) {
  const current = useContactSortMode();
  useBackPress(visible, onClose);
  if (!visible) return null;

  return (
    <PageLayer opening="更多" onClose={onClose} style={styles.layer}>
      <Backdrop onPress={onClose} style={styles.scrim} />
      <View role="radiogroup" style={[styles.card, { top }]}>
        {CONTACT_SORT_MODES.map(({ mode, label }, index) => (
          <Pressable
            key={mode}
            role="radio"
            aria-checked={mode === current}
            onPress={() => {
              onClose();
              setContactSortMode(mode).catch(logFailure('[contacts] 排序方式保存失败:'));
            }}
            style={({ pressed }) => [
              styles.line,
              index > 0 && styles.divided,
              pressed && styles.pressed,
            ]}
          >
            <AppText numberOfLines={1} style={[styles.label, mode === current && styles.current]}>
              {label}
            </AppText>
            {mode === current && <IconCheck20 color={C.inkAccent} />}
          </Pressable>
        ))}
      </View>
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, zIndex: 10 },
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(15, 22, 34, 0.08)' },
  card: {
    backgroundColor: C.white,
    borderRadius: R.button,
    boxShadow: '0px 10px 30px rgba(0, 0, 0, 0.16)',
    overflow: 'hidden',
    position: 'absolute',
    right: 20,
    width: 240,
  },
  line: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 50,
    paddingHorizontal: S.lg,
  },
  divided: { borderTopColor: C.divider, borderTopWidth: StyleSheet.hairlineWidth },
  pressed: { backgroundColor: C.bgPage },
  label: { ...T.body, color: C.inkSheet, flex: 1 },
  current: { ...T.bodyMedium, color: C.inkAccent },
});
