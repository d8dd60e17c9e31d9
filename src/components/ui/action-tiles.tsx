import type { ComponentType, ReactNode, Ref } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { IconProps } from '@/components/icons/glyph';
import { C, R, S, T } from '@/theme/tokens';
import { AppText } from './app-text';

interface BarProps {
  ref?: Ref<View>;
  children: ReactNode;
}

/** A row of buttons for what can be done with a person or a group. */
export const ActionBar = ({ ref, children }: BarProps) => (
  <View ref={ref} style={styles.bar}>
    {children}
  </View>
);

interface TileProps {
  Icon: ComponentType<IconProps>;
  label: string;
  onPress: () => void;
  ref?: Ref<View>;
}

export const ActionTile = ({ Icon, label, onPress, ref }: TileProps) => (
  <Pressable
    ref={ref}
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.tile, pressed && styles.pressed]}
  >
    <Icon size={22} color={C.inkAccent} />
    <AppText numberOfLines={2} style={styles.label}>
      {label}
    </AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  bar: { flexDirection: 'row', gap: S.sm },
  tile: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.md,
    flex: 1,
    gap: S.xs,
    height: 64,
    justifyContent: 'center',
    // In browsers, lets a tile with a long label grow at the expense of the other tiles.
    minWidth: 'auto',
    paddingHorizontal: S.xxs,
  },
  pressed: { backgroundColor: C.surfaceLilacSoft },
  label: { ...T.tiny, color: C.ink, textAlign: 'center' },
});
