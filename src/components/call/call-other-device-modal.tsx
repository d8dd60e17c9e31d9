import { Pressable, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Modal } from '@/platform/views/modal';
import { CallText } from '@/services/call/view/call-texts';
import { CallColors, CallMetrics, CallType } from '@/theme/call-design';
import { callFont } from './call-font';

interface Props {
  visible: boolean;
  onDismiss: () => void;
}

/** Tells the user that another of their devices is in a call. */
export const CallOtherDeviceModal = ({ visible, onDismiss }: Props) => (
  <Modal
    aria-label={useT()(CallText.otherDeviceTitle)}
    animationType="fade"
    onRequestClose={onDismiss}
    transparent
    visible={visible}
  >
    <View style={styles.scrim}>
      <View style={styles.card}>
        <AppText role="heading" style={styles.title}>
          {CallText.otherDeviceTitle}
        </AppText>
        <Pressable
          role="button"
          onPress={onDismiss}
          style={({ pressed }) => [styles.button, pressed && styles.pressed]}
        >
          <AppText style={styles.label}>{CallText.otherDeviceOk}</AppText>
        </Pressable>
      </View>
    </View>
  </Modal>
);

const { width, height, radius, padH, titleTop, btnHeight } = CallMetrics.modal;

const styles = StyleSheet.create({
  scrim: {
    alignItems: 'center',
    backgroundColor: CallColors.scrim,
    flex: 1,
    justifyContent: 'center',
  },
  card: {
    backgroundColor: CallColors.modalBg,
    borderRadius: radius,
    gap: 26,
    height,
    paddingHorizontal: padH,
    paddingTop: titleTop,
    width,
  },
  title: { ...callFont(CallType.modalTitle), color: CallColors.text, textAlign: 'center' },
  button: { alignItems: 'center', height: btnHeight, justifyContent: 'center' },
  pressed: { opacity: 0.7 },
  label: { ...callFont(CallType.modalBtn), color: CallColors.modalAction },
});
