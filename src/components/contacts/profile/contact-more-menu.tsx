import { Pressable, StyleSheet } from 'react-native';
import { IconBlock32 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { PageLayer } from '@/components/ui/page-layer';
import { useBackPress } from '@/hooks/use-back-press';
import { usePageWidth } from '@/hooks/use-page-width';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  /** The menu's place in the layer that contains it. */
  top: number;
  onClose: () => void;
  onBlock: () => void;
}

export function ContactMoreMenu({ top, onClose, onBlock }: Props) {
  const maxWidth = usePageWidth() - 2 * S.lg;
  useBackPress(true, onClose);
  return (
    <PageLayer opening="更多" onClose={onClose} style={StyleSheet.absoluteFill}>
      <Backdrop onPress={onClose} style={styles.scrim}>
        <Pressable
          role="button"
          onPress={onBlock}
          style={({ pressed }) => [styles.card, { maxWidth, top }, pressed && styles.pressed]}
        >
          <IconBlock32 size={24} color={C.danger} />
          <AppText numberOfLines={1} style={styles.label}>
            屏蔽此用户
          </AppText>
        </Pressable>
      </Backdrop>
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.16)' },
  card: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.lg,
    boxShadow: '0px 8px 24px rgba(0, 0, 0, 0.12)',
    flexDirection: 'row',
    gap: S.md,
    paddingHorizontal: S.lg,
    paddingVertical: 14,
    position: 'absolute',
    right: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  label: { ...T.menuItem, color: C.danger, flexShrink: 1 },
});
