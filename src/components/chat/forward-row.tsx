import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconCheck20 } from '@/components/icons';
import { TwoLines } from '@/components/ui/two-lines';
import { C, S } from '@/theme/tokens';

export const FORWARD_AVATAR = 48;
export const FORWARD_AVATAR_RADIUS = 22;

/** Cuts a picture to the shape that it has in a `ForwardRow`. */
export const ForwardAvatarShell = ({ children }: { children: ReactNode }) => (
  <View style={styles.shell}>{children}</View>
);

interface Props {
  avatar: ReactNode;
  title: string;
  subtitle?: string;
  /** Whether several rows can be selected. Each row then shows whether it is `checked`. */
  selectMode: boolean;
  checked: boolean;
  onPress: () => void;
  last?: boolean;
  /** Whether to draw a line below the row. The `last` row never has one. */
  divider?: boolean;
}

/**
 * A person or a conversation to choose from. The row is 80 pixels high, plus 1 for the line below
 * it.
 */
export function ForwardRow({
  avatar,
  title,
  subtitle,
  selectMode,
  checked,
  onPress,
  last = false,
  divider = true,
}: Props) {
  return (
    <Pressable
      aria-checked={selectMode ? checked : undefined}
      onPress={onPress}
      role={selectMode ? 'checkbox' : 'button'}
      style={({ pressed }) => [
        styles.row,
        divider && !last && styles.divided,
        pressed && styles.pressed,
      ]}
    >
      {selectMode && (
        <View style={[styles.check, checked && styles.checked]}>
          {checked && <IconCheck20 size={13} color={C.white} />}
        </View>
      )}
      {avatar}
      <TwoLines
        title={title}
        sub={subtitle}
        titleStyle={styles.title}
        subStyle={styles.subtitle}
        style={styles.texts}
      />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  shell: {
    borderRadius: FORWARD_AVATAR_RADIUS,
    height: FORWARD_AVATAR,
    overflow: 'hidden',
    width: FORWARD_AVATAR,
  },
  row: { alignItems: 'center', flexDirection: 'row', gap: S.md, padding: S.lg },
  divided: { borderBottomColor: C.divider, borderBottomWidth: 1 },
  pressed: { backgroundColor: C.conversationSelected },
  check: {
    alignItems: 'center',
    borderColor: C.switchOff,
    borderRadius: 12,
    borderWidth: 1.5,
    height: 24,
    justifyContent: 'center',
    width: 24,
  },
  checked: { backgroundColor: C.inkAccent, borderColor: C.inkAccent },
  texts: { gap: S.xs },
  title: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  subtitle: { color: C.textSecondary, fontSize: 13, lineHeight: 15.6 },
});
