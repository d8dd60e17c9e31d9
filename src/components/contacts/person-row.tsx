import type { ComponentProps, ReactNode } from 'react';
import { Pressable, type PressableProps, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { C, S } from '@/theme/tokens';

interface Props extends Pick<PressableProps, 'aria-busy' | 'disabled' | 'onPress'> {
  avatar: Omit<ComponentProps<typeof Avatar>, 'size'>;
  /** Shown beside the picture. */
  children: ReactNode;
  /** Whether to draw a line below the row. */
  divider?: boolean;
}

/** A person in the results of a search or in a list. */
export const PersonRow = ({ avatar, children, divider = false, ...props }: Props) => (
  <Pressable
    role="button"
    {...props}
    style={({ pressed }) => [styles.row, pressed && styles.pressed]}
  >
    <Avatar {...avatar} size={44} />
    {children}
    {divider && <View style={styles.rule} />}
  </Pressable>
);

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 68,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  rule: {
    backgroundColor: C.divider,
    bottom: 0,
    height: 1,
    left: 72,
    position: 'absolute',
    right: 0,
  },
});
