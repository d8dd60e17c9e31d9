import type { ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { S } from '@/theme/tokens';
import { AppText } from './app-text';
import { PageModal } from './page-modal';

const TONES = {
  light: {
    card: '#FFFFFF',
    title: '#1A1A1A',
    message: '#8A8F9C',
    divider: '#EDEEF3',
    cancel: '#8A8F9C',
  },
  dark: {
    card: '#1E232B',
    title: '#F5F6FA',
    message: '#9AA3AF',
    divider: '#242A33',
    cancel: '#9AA3AF',
  },
} as const;

interface FrameProps {
  tone?: keyof typeof TONES;
  style?: StyleProp<ViewStyle>;
  contentStyle?: StyleProp<ViewStyle>;
  children: ReactNode;
}

export function ConfirmCardFrame({ tone = 'light', style, contentStyle, children }: FrameProps) {
  return (
    <View style={[styles.frame, { backgroundColor: TONES[tone].card }, style]}>
      <View style={[styles.content, contentStyle]}>{children}</View>
    </View>
  );
}

export interface ConfirmCardProps {
  tone?: keyof typeof TONES;
  title: string;
  message: string;
  confirmLabel: string;
  confirmColor?: string;
  /** Without this label there is only the confirm button. */
  cancelLabel?: string;
  onConfirm: () => void;
  onCancel?: () => void;
}

/** A card that asks or tells something. It stays until the caller removes it. */
export function ConfirmCard({
  tone = 'light',
  title,
  message,
  confirmLabel,
  confirmColor = '#EF4444',
  cancelLabel,
  onConfirm,
  onCancel,
}: ConfirmCardProps) {
  const colors = TONES[tone];
  const divider = { backgroundColor: colors.divider };
  return (
    <ConfirmCardFrame tone={tone}>
      <View style={styles.body}>
        <AppText role="heading" style={[styles.title, { color: colors.title }]}>
          {title}
        </AppText>
        <AppText style={[styles.message, { color: colors.message }]}>{message}</AppText>
      </View>
      <View style={[styles.line, divider]} />
      <View style={styles.actions}>
        {cancelLabel ? (
          <>
            <Action label={cancelLabel} color={colors.cancel} onPress={onCancel} />
            <View style={[styles.upright, divider]} />
          </>
        ) : null}
        <Action label={confirmLabel} color={confirmColor} onPress={onConfirm} />
      </View>
    </ConfirmCardFrame>
  );
}

interface ActionProps {
  label: string;
  color: string;
  onPress?: () => void;
}

function Action({ label, color, onPress }: ActionProps) {
  return (
    <Pressable role="button" onPress={onPress} style={styles.action}>
      <AppText style={[styles.label, { color }]}>{label}</AppText>
    </Pressable>
  );
}

/**
 * Asks for confirmation in a window of its own. The system's back button cancels, or confirms if
 * there is no cancel button.
 */
export function ConfirmDialog({ visible, ...card }: ConfirmCardProps & { visible: boolean }) {
  return (
    <PageModal
      aria-label={card.title}
      animationType="fade"
      onRequestClose={card.onCancel ?? card.onConfirm}
      transparent
      visible={visible}
    >
      <View style={styles.backdrop}>
        <ConfirmCard {...card} />
      </View>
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
  frame: { borderRadius: 16, boxShadow: '0px 4px 16px rgba(15, 22, 34, 0.10)', width: 280 },
  content: { borderRadius: 16, overflow: 'hidden' },
  body: { gap: S.sm, padding: S.xl },
  title: {
    fontSize: 17,
    fontWeight: '500',
    includeFontPadding: false,
    lineHeight: 20.4,
    textAlign: 'center',
  },
  message: { fontSize: 14, includeFontPadding: false, lineHeight: 16.8, textAlign: 'center' },
  line: { height: 1 },
  actions: { flexDirection: 'row', height: 52 },
  upright: { width: 1 },
  action: { alignItems: 'center', flex: 1, justifyContent: 'center' },
  label: { fontSize: 16, fontWeight: '500', lineHeight: 19.2, textAlign: 'center' },
});
