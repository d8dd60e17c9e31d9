import { Animated, StyleSheet } from 'react-native';
import { ConfirmCard } from '@/components/ui/confirm-dialog';
import { PageModal } from '@/components/ui/page-modal';
import { useModalProgress } from '@/hooks/use-modal-progress';
import { C } from '@/theme/tokens';

interface Props {
  visible: boolean;
  onClose: () => void;
}

/** Tells the user that this device has no room for a video. */
export function StorageSpaceDialog({ visible, onClose }: Props) {
  const { progress, enter, dismiss } = useModalProgress(visible, onClose);
  return (
    <PageModal
      aria-label="空间不足"
      animationType="none"
      onRequestClose={dismiss}
      onShow={enter}
      statusBarTranslucent
      transparent
      visible={visible}
    >
      <Animated.View style={[styles.backdrop, { opacity: progress }]}>
        <ConfirmCard
          title="空间不足"
          message="存储空间不足，请清理后重试"
          confirmLabel="确认"
          confirmColor={C.inkAccent}
          onConfirm={dismiss}
        />
      </Animated.View>
    </PageModal>
  );
}

const styles = StyleSheet.create({
  backdrop: {
    alignItems: 'center',
    backgroundColor: 'rgba(0,0,0,0.40)',
    flex: 1,
    justifyContent: 'center',
  },
});
