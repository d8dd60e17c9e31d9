import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View, type ViewProps } from 'react-native';
import { IconChevronRight16, IconQrcode24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { C, R, S, T } from '@/theme/tokens';

/** The size of an icon in a row. Google's logo is drawn larger. */
export const AUTH_ICON_GLYPH = 24;
export const AUTH_ICON_GOOGLE = 28;

export const AUTH_ROW_HEIGHT = 68;
/** The side of the square in which a row centres its icon. */
export const AUTH_ICON_SIZE = 28;
export const AUTH_ROW_PAD_H = 20;
export const AUTH_CHEVRON_COLOR = '#C4C7D0';

const RIGHT_SIZE = 18;

interface SectionProps extends ViewProps {
  label?: string;
  footer?: string;
  dividerAbove?: boolean;
  children: ReactNode;
}

/** A group of ways to sign in or to create an identity. */
export function AuthSection({ label, footer, dividerAbove, children, ...props }: SectionProps) {
  return (
    <View {...props} style={[styles.section, props.style]}>
      {dividerAbove && <View style={styles.divider} />}
      {label && <AppText style={styles.label}>{label}</AppText>}
      <View style={styles.card}>{children}</View>
      {footer && <AppText style={styles.footer}>{footer}</AppText>}
    </View>
  );
}

interface RowProps {
  icon: ReactNode;
  title: string;
  sub?: string;
  /** "qr" means that the next step shows a code to scan. */
  right?: 'arrow' | 'qr';
  isLast?: boolean;
  disabled?: boolean;
  onPress: () => void;
}

export function AuthRow({
  icon,
  title,
  sub,
  right = 'arrow',
  isLast = false,
  disabled = false,
  onPress,
}: RowProps) {
  return (
    <Pressable
      role="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        !isLast && styles.ruled,
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      <View style={styles.icon}>{icon}</View>
      <View style={styles.texts}>
        <AppText numberOfLines={sub ? 1 : 2} style={styles.title}>
          {title}
        </AppText>
        {sub && (
          <AppText numberOfLines={1} style={styles.sub}>
            {sub}
          </AppText>
        )}
      </View>
      {right === 'qr' ? (
        <IconQrcode24 size={RIGHT_SIZE} color={C.textSlate} />
      ) : (
        <IconChevronRight16 size={RIGHT_SIZE} color={AUTH_CHEVRON_COLOR} />
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  section: { gap: S.sm },
  divider: { backgroundColor: C.borderStrong, height: 1, marginBottom: S.sm },
  label: { ...T.caption, color: C.textSecondary },
  card: { backgroundColor: C.white, borderRadius: R.lg, overflow: 'hidden' },
  footer: { ...T.tiny, color: C.textTertiary, lineHeight: 18 },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.lg,
    height: AUTH_ROW_HEIGHT,
    paddingHorizontal: AUTH_ROW_PAD_H,
  },
  ruled: { borderBottomColor: C.divider, borderBottomWidth: 1 },
  pressed: { backgroundColor: C.bgPage },
  disabled: { opacity: 0.45 },
  icon: {
    alignItems: 'center',
    height: AUTH_ICON_SIZE,
    justifyContent: 'center',
    width: AUTH_ICON_SIZE,
  },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  title: { ...T.itemTitle, color: C.ink },
  sub: { ...T.tiny, color: C.textSecondary },
});
