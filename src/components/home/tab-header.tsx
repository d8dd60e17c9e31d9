import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { C, R, S, T } from '@/theme/tokens';

export const HEADER_H = 60;

interface Props {
  title: string;
  /** Shown between the title and the buttons. */
  center?: ReactNode;
  /** The buttons at the end, as `HeaderButton`s. */
  children?: ReactNode;
}

export function TabHeader({ title, center, children }: Props) {
  return (
    <View style={styles.header}>
      <AppText role="heading" numberOfLines={1} style={styles.title}>
        {title}
      </AppText>
      <View style={styles.center}>{center}</View>
      {children}
    </View>
  );
}

interface ButtonProps {
  /** The button's name for screen readers. */
  label: string;
  onPress: () => void;
  children: ReactNode;
}

export function HeaderButton({ label, onPress, children }: ButtonProps) {
  return (
    <Pressable
      role="button"
      aria-label={useT()(label)}
      hitSlop={S.xs}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && styles.pressed]}
    >
      {children}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  header: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: HEADER_H,
    paddingHorizontal: 20,
  },
  title: { ...T.titleLg, color: C.inkTitle, flexShrink: 1 },
  center: { flex: 1, minWidth: 0 },
  button: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.pill,
    height: 40,
    justifyContent: 'center',
    width: 40,
  },
  pressed: { backgroundColor: C.surfaceLilacSoft },
});
