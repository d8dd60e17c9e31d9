import type { ReactNode } from 'react';
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCheckCircle20, IconTrashSimple20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { PageLayer } from '@/components/ui/page-layer';
import { useBackPress } from '@/hooks/use-back-press';
import { C, R, S, T } from '@/theme/tokens';
import { IDENTITY_MENU_H, rowMenuTop } from './identity-menu-top';
import { IDENTITY_ROW_H } from './identity-row';

interface Props {
  rowTop: number;
  onSwitch: () => void;
  onRemove: () => void;
  onClose: () => void;
}

/** The actions for an identity of this phone that isn't signed in. */
export function IdentityRowMenu({ rowTop, onSwitch, onRemove, onClose }: Props) {
  const { height: windowHeight } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  useBackPress(true, onClose);
  const top = rowMenuTop({ rowTop, rowHeight: IDENTITY_ROW_H, windowHeight, insets });
  return (
    <PageLayer opening="更多" onClose={onClose} style={StyleSheet.absoluteFill}>
      <Backdrop onPress={onClose} style={styles.scrim} />
      <View role="menu" style={[styles.card, { top }]}>
        <Item label="设为当前身份" icon={<IconCheckCircle20 color={C.ink} />} onPress={onSwitch} />
        <Item
          label="移除身份"
          color={C.danger}
          icon={<IconTrashSimple20 color={C.danger} />}
          onPress={onRemove}
        />
      </View>
    </PageLayer>
  );
}

interface ItemProps {
  label: string;
  color?: string;
  icon: ReactNode;
  onPress: () => void;
}

const Item = ({ label, color = C.ink, icon, onPress }: ItemProps) => (
  <Pressable
    role="menuitem"
    onPress={onPress}
    style={({ pressed }) => [styles.item, pressed && styles.pressed]}
  >
    {icon}
    <AppText numberOfLines={1} style={[styles.label, { color }]}>
      {label}
    </AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.12)' },
  card: {
    backgroundColor: C.white,
    borderRadius: R.lg,
    boxShadow: '0px 8px 24px rgba(15, 31, 51, 0.16)',
    height: IDENTITY_MENU_H,
    left: 86,
    overflow: 'hidden',
    position: 'absolute',
    minWidth: 200,
  },
  item: {
    alignItems: 'center',
    flex: 1,
    flexDirection: 'row',
    gap: S.md,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  label: { ...T.body, flexShrink: 1 },
});
