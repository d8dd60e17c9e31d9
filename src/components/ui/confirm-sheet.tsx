import { Pressable, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useBackPress } from '@/hooks/use-back-press';
import { useT } from '@/i18n/i18n';
import { C, S } from '@/theme/tokens';
import { AppText } from './app-text';
import { Backdrop } from './backdrop';
import { PageLayer } from './page-layer';

const TONES = {
  solid: { scrim: 'rgba(8, 11, 20, 0.50)', fill: '#EF4444', label: '#FFFFFF' },
  plain: { scrim: 'rgba(0, 0, 0, 0.35)', fill: '#FFFFFF', label: '#EF4444' },
} as const;

interface Props {
  visible: boolean;
  message?: string;
  confirmLabel: string;
  cancelLabel?: string;
  tone?: keyof typeof TONES;
  onConfirm: () => void;
  onCancel: () => void;
}

/**
 * Asks at the bottom of the page before an action such as deleting messages or blocking somebody.
 */
export function ConfirmSheet({
  visible,
  message,
  confirmLabel,
  cancelLabel,
  tone = 'solid',
  onConfirm,
  onCancel,
}: Props) {
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  useBackPress(visible, onCancel);
  if (!visible) return null;

  const { scrim, fill, label } = TONES[tone];
  return (
    <PageLayer opening={message || confirmLabel} onClose={onCancel} style={styles.layer}>
      <Backdrop onPress={onCancel} style={[styles.scrim, { backgroundColor: scrim }]}>
        {/* Catches presses between the buttons, which would otherwise close the sheet. */}
        <Backdrop style={[styles.sheet, { paddingBottom: Math.max(28, bottom + 12) }]}>
          {message ? <AppText style={styles.message}>{message}</AppText> : null}
          <Pressable
            role="button"
            onPress={onConfirm}
            style={[styles.button, { backgroundColor: fill }]}
          >
            <AppText numberOfLines={1} style={[styles.label, { color: label }]}>
              {confirmLabel}
            </AppText>
          </Pressable>
          <Pressable role="button" onPress={onCancel} style={[styles.button, styles.cancel]}>
            <AppText numberOfLines={1} style={styles.label}>
              {cancelLabel ?? t('取消')}
            </AppText>
          </Pressable>
        </Backdrop>
      </Backdrop>
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, zIndex: 120 },
  scrim: { flex: 1, justifyContent: 'flex-end' },
  sheet: {
    backgroundColor: C.white,
    borderTopLeftRadius: 24,
    borderTopRightRadius: 24,
    gap: S.sm,
    paddingHorizontal: S.lg,
    paddingTop: S.lg,
  },
  message: { color: C.textSecondary, fontSize: 13, lineHeight: 15.6, textAlign: 'center' },
  button: {
    alignItems: 'center',
    borderRadius: 16,
    height: 48,
    justifyContent: 'center',
    paddingHorizontal: S.lg,
  },
  cancel: { borderColor: C.borderStrong, borderWidth: 1 },
  label: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
});
