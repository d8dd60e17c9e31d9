import { StyleSheet, View } from 'react-native';
import { ConfirmCard } from '@/components/ui/confirm-dialog';
import { useBackPress } from '@/hooks/use-back-press';
import { useCover } from '@/hooks/use-cover';
import { useT } from '@/i18n/i18n';
import { C } from '@/theme/tokens';

const TITLE = '消息过长';

interface Props {
  visible: boolean;
  onReturn: () => void;
}

/** Says why a text wasn't sent. */
export function MessageTooLongDialog({ visible, onReturn }: Props) {
  const t = useT();
  const scrim = useCover(visible);
  useBackPress(visible, onReturn);
  if (!visible) return null;
  return (
    <View ref={scrim} aria-modal aria-label={t(TITLE)} role="alertdialog" style={styles.scrim}>
      <ConfirmCard
        title={TITLE}
        message="单条最多 20,000 个字符"
        confirmLabel="返回编辑"
        confirmColor={C.inkAccent}
        onConfirm={onReturn}
      />
    </View>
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
