import { useRef } from 'react';
import { Pressable, StyleSheet, type View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconCheck20 } from '@/components/icons';
import { TwoLines } from '@/components/ui/two-lines';
import type { Did } from '@/lib/did';
import { MenuArea } from '@/platform/views/menu-area';
import { C, FontFamily, S, T } from '@/theme/tokens';
import type { IdentityCaption } from './identity-captions';

export const IDENTITY_ROW_H = 64;

interface Props extends IdentityCaption {
  did: Did;
  isFirst: boolean;
  /** Whether this identity is signed in. If it is, its row can't be pressed. */
  isCurrent: boolean;
  onPress: () => void;
  /** `rowTop` is the distance from the window's top edge to the row. */
  onMenu: (rowTop: number) => void;
}

export function IdentityRow({ did, isFirst, isCurrent, onPress, onMenu, ...caption }: Props) {
  const { label, sub, subIsDid, avatarRef } = caption;
  const row = useRef<View>(null);
  const openMenu = () => row.current?.measureInWindow((_x, top) => onMenu(top));
  return (
    <MenuArea isPressable onMenu={isCurrent ? undefined : openMenu}>
      <Pressable
        ref={row}
        role="radio"
        aria-checked={isCurrent}
        disabled={isCurrent}
        delayLongPress={350}
        onPress={onPress}
        onLongPress={openMenu}
        style={({ pressed }) => [styles.row, !isFirst && styles.ruled, pressed && styles.pressed]}
      >
        <Avatar did={did} size={44} avatarRef={avatarRef} ownDid={did} />
        <TwoLines
          title={label}
          sub={sub}
          titleStyle={styles.label}
          subStyle={[styles.sub, subIsDid && styles.did]}
        />
        {isCurrent && <IconCheck20 color={C.inkAccent} />}
      </Pressable>
    </MenuArea>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: IDENTITY_ROW_H,
    paddingHorizontal: S.lg,
  },
  ruled: { borderTopColor: C.divider, borderTopWidth: StyleSheet.hairlineWidth },
  pressed: { backgroundColor: C.conversationSelected },
  label: { ...T.bodyMedium, color: C.ink },
  sub: { ...T.caption, color: C.textSecondary },
  did: { ...T.tinyMono, fontFamily: FontFamily.monoRegular },
});
