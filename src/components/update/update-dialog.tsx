import { Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Modal } from '@/platform/views/modal';
import { C, R, S, T } from '@/theme/tokens';

const GREY = '#F2F2F2';
const LINE = '#D9DADF';

interface Props {
  visible: boolean;
  title: string;
  message: string;
  cancelLabel: string;
  confirmLabel: string;
  onCancel: () => void;
  onConfirm: () => void;
}

/** Offers a newer version. The list of its changes scrolls if it is long. */
export function UpdateDialog({
  visible,
  title,
  message,
  cancelLabel,
  confirmLabel,
  onCancel,
  onConfirm,
}: Props) {
  const { height } = useWindowDimensions();
  return (
    <Modal
      aria-label={useT()(title)}
      animationType="fade"
      onRequestClose={onCancel}
      statusBarTranslucent
      transparent
      visible={visible}
    >
      <View style={styles.backdrop}>
        <View style={styles.card}>
          <ScrollView
            style={{ flexGrow: 0, maxHeight: height * 0.55 }}
            contentContainerStyle={styles.texts}
          >
            <AppText role="heading" style={styles.title}>
              {title}
            </AppText>
            <AppText style={styles.message}>{message}</AppText>
          </ScrollView>
          <View style={styles.actions}>
            <Pressable role="button" onPress={onCancel} style={styles.action}>
              <AppText style={styles.cancel}>{cancelLabel}</AppText>
            </Pressable>
            <View style={styles.upright} />
            <Pressable role="button" onPress={onConfirm} style={styles.action}>
              <AppText style={styles.confirm}>{confirmLabel}</AppText>
            </Pressable>
          </View>
        </View>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  backdrop: {
    alignItems: 'center',
    backgroundColor: 'rgba(0,0,0,0.42)',
    flex: 1,
    justifyContent: 'center',
  },
  card: { backgroundColor: GREY, borderRadius: R.button, overflow: 'hidden', width: 270 },
  texts: { gap: S.sm, padding: 20 },
  title: { ...T.itemTitle, color: C.ink, textAlign: 'center' },
  message: { ...T.caption, color: C.ink, textAlign: 'center' },
  actions: {
    borderTopColor: LINE,
    borderTopWidth: StyleSheet.hairlineWidth,
    flexDirection: 'row',
    height: 44,
  },
  upright: { backgroundColor: LINE, width: StyleSheet.hairlineWidth },
  action: { alignItems: 'center', flex: 1, justifyContent: 'center' },
  cancel: { ...T.itemTitleRegular, color: C.textSecondary },
  confirm: { ...T.itemTitle, color: C.inkAccent },
});
