import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View, type ViewStyle } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { ReaderExit } from '@/components/ui/reader-exit';
import { useT } from '@/i18n/i18n';
import { Modal } from '@/platform/views/modal';
import { ConfColors } from '@/theme/call-design';
import { S } from '@/theme/tokens';

/**
 * The time that the menu needs to fade out. On some phones, a dialog that opens earlier would
 * disappear with the menu.
 */
const FADE_MS = 260;
const SCRIM = 'rgba(170,170,170,0.60)';

interface ActionMenuItem {
  key: string;
  label: string;
  icon?: ReactNode;
  danger?: boolean;
  onPress: () => void;
}

interface Props {
  visible: boolean;
  items: readonly ActionMenuItem[];
  onDismiss: () => void;
  radius?: number;
  /** The menu's place on the screen. By default it is in the middle. */
  anchor?: ViewStyle;
  /** Whether to tint the page behind the menu. */
  scrim?: boolean;
}

export function ConferenceActionMenu({
  visible,
  items,
  onDismiss,
  radius = 14,
  anchor,
  scrim = false,
}: Props) {
  return (
    <Modal
      aria-label={useT()('更多')}
      animationType="fade"
      onRequestClose={onDismiss}
      statusBarTranslucent
      transparent
      visible={visible}
    >
      <Backdrop
        onPress={onDismiss}
        style={{ ...styles.backdrop, backgroundColor: scrim ? SCRIM : undefined }}
      >
        <Backdrop
          style={{
            ...styles.panel,
            borderRadius: radius,
            ...(anchor && { position: 'absolute', ...anchor }),
          }}
        >
          <View role="menu" style={styles.items}>
            {items.map(({ key, label, icon, danger, onPress }) => (
              <Pressable
                key={key}
                role="menuitem"
                onPress={() => {
                  onDismiss();
                  setTimeout(onPress, FADE_MS);
                }}
                style={({ pressed }) => [styles.item, pressed && styles.pressed]}
              >
                <View style={styles.icon}>{icon}</View>
                <AppText style={[styles.label, danger && styles.danger]}>{label}</AppText>
              </Pressable>
            ))}
          </View>
        </Backdrop>
        <ReaderExit onPress={onDismiss} />
      </Backdrop>
    </Modal>
  );
}

const styles = StyleSheet.create({
  backdrop: { alignItems: 'center', flex: 1, justifyContent: 'center' },
  panel: { backgroundColor: '#090D14', maxWidth: '90%', minWidth: 180, padding: 20 },
  items: { gap: S.xl },
  item: { alignItems: 'center', flexDirection: 'row', gap: S.md },
  pressed: { opacity: 0.6 },
  icon: { height: 20, width: 20 },
  label: { color: ConfColors.text, flexShrink: 1, fontSize: 17, lineHeight: 20.4 },
  danger: { color: ConfColors.leave },
});
