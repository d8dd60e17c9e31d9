import { StyleSheet } from 'react-native';
import { ConfirmCard } from '@/components/ui/confirm-dialog';
import { PageLayer } from '@/components/ui/page-layer';
import { useBackPress } from '@/hooks/use-back-press';
import { useCover } from '@/hooks/use-cover';
import { useT } from '@/i18n/i18n';
import { C } from '@/theme/tokens';

const TITLE = '消息过长';
const MESSAGE = '单条最多 20,000 个字符';

interface Props {
  visible: boolean;
  onReturn: () => void;
}

/** Tells the user that a text is too long to be sent. */
export function MessageTooLongDialog({ visible, onReturn }: Props) {
  const t = useT();
  const scrim = useCover(visible);
  useBackPress(visible, onReturn);
  if (!visible) return null;
  return (
    <PageLayer
      ref={scrim}
      role="alertdialog"
      aria-modal
      aria-label={t(TITLE)}
      opening={`${t(TITLE)} ${t(MESSAGE)}`}
      onClose={onReturn}
      style={styles.scrim}
    >
      <ConfirmCard
        title={TITLE}
        message={MESSAGE}
        confirmLabel="返回编辑"
        confirmColor={C.inkAccent}
        onConfirm={onReturn}
      />
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  scrim: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    backgroundColor: 'rgba(0,0,0,0.40)',
    elevation: 100,
    justifyContent: 'center',
    zIndex: 100,
  },
});
