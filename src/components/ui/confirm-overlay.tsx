import { StyleSheet, View } from 'react-native';
import { useBackPress } from '@/hooks/use-back-press';
import { useT } from '@/i18n/i18n';
import { C, Glass } from '@/theme/tokens';
import { Backdrop } from './backdrop';
import { ConfirmCard } from './confirm-dialog';
import { GlassSurface } from './glass-surface';
import { PageLayer } from './page-layer';

interface Props {
  visible: boolean;
  title: string;
  message?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Whether the action can't be undone. The confirm button is then red. */
  danger?: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/**
 * Asks for confirmation on the page itself instead of in a window of its own. To cover the tab bar
 * too, the dialog has to be part of the tabs' layout.
 */
export function ConfirmDialog({
  visible,
  title,
  message = '',
  confirmLabel,
  cancelLabel,
  danger = false,
  onConfirm,
  onCancel,
}: Props) {
  const t = useT();
  useBackPress(visible, onCancel);
  if (!visible) return null;

  return (
    <PageLayer
      role="alertdialog"
      aria-label={t(title)}
      opening={`${t(title)} ${t(message)}`}
      onClose={onCancel}
      style={styles.layer}
    >
      <Backdrop onPress={onCancel} style={StyleSheet.absoluteFill}>
        <GlassSurface {...Glass.scrim} style={StyleSheet.absoluteFill} />
      </Backdrop>
      <View style={styles.center}>
        <ConfirmCard
          title={title}
          message={message}
          confirmLabel={confirmLabel ?? t('确定')}
          cancelLabel={cancelLabel ?? t('取消')}
          confirmColor={danger ? C.danger : C.inkAccent}
          onConfirm={onConfirm}
          onCancel={onCancel}
        />
      </View>
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, elevation: 110, zIndex: 110 },
  center: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'box-none',
  },
});
