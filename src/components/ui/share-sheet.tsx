import type { ComponentType } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { IconProps } from '@/components/icons/glyph';
import { C, R, S, T } from '@/theme/tokens';
import { AppText } from './app-text';
import { Backdrop } from './backdrop';
import { PageModal } from './page-modal';
import { SheetGrabber } from './sheet-grabber';

interface ShareAction {
  Icon: ComponentType<IconProps>;
  color: string;
  /** Must be unique among the actions. */
  label: string;
  /** Carries out the action. It must close the sheet itself, if the sheet is to close. */
  onPress: () => void;
}

interface Props {
  visible: boolean;
  onClose: () => void;
  actions: readonly ShareAction[];
  cancelLabel: string;
}

/** A sheet with several ways to share what the page shows. */
export function ShareSheet({ visible, onClose, actions, cancelLabel }: Props) {
  const { bottom } = useSafeAreaInsets();
  return (
    <PageModal
      aria-label="分享"
      animationType="fade"
      onRequestClose={onClose}
      transparent
      visible={visible}
    >
      <Backdrop onPress={onClose} style={styles.backdrop}>
        <View style={[styles.stack, { marginBottom: bottom + S.sm }]}>
          {/* Catches presses between the actions, which would otherwise close the sheet. */}
          <Backdrop style={styles.card}>
            <SheetGrabber />
            <View style={styles.actions}>
              {actions.map(({ Icon, color, label, onPress }) => (
                <Pressable
                  key={label}
                  role="button"
                  onPress={onPress}
                  style={({ pressed }) => [styles.action, pressed && styles.pressed]}
                >
                  <View style={styles.disc}>
                    <Icon size={24} color={color} />
                  </View>
                  <AppText numberOfLines={2} style={styles.label}>
                    {label}
                  </AppText>
                </Pressable>
              ))}
            </View>
          </Backdrop>
          <Pressable
            role="button"
            onPress={onClose}
            style={({ pressed }) => [styles.cancel, pressed && styles.pressed]}
          >
            <AppText style={styles.cancelLabel}>{cancelLabel}</AppText>
          </Pressable>
        </View>
      </Backdrop>
    </PageModal>
  );
}

const styles = StyleSheet.create({
  backdrop: { backgroundColor: 'rgba(0, 0, 0, 0.4)', flex: 1, justifyContent: 'flex-end' },
  stack: { gap: S.sm, marginHorizontal: S.sm },
  card: { backgroundColor: C.white, borderRadius: R.xl, paddingBottom: 20, paddingTop: S.sm },
  actions: { flexDirection: 'row', paddingHorizontal: S.lg, paddingTop: 20 },
  action: { alignItems: 'center', flex: 1, gap: S.sm },
  pressed: { opacity: 0.6 },
  disc: {
    alignItems: 'center',
    backgroundColor: C.bgPage,
    borderRadius: R.pill,
    height: 52,
    justifyContent: 'center',
    width: 52,
  },
  label: { ...T.caption, color: C.ink, textAlign: 'center' },
  cancel: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.xl,
    height: 54,
    justifyContent: 'center',
  },
  cancelLabel: { ...T.buttonText, color: C.ink },
});
