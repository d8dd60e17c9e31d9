import { useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconOwnerCrown12 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { MenuArea } from '@/platform/views/menu-area';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { C, R, S, T } from '@/theme/tokens';

const LONG_PRESS_MS = 350;

interface Props {
  member: GroupMember;
  isMe: boolean;
  isLast: boolean;
  onOpen: () => void;
  /** Called on a long press or right click, with the row, so that the menu can stand beside it. */
  onMenu?: (row: View | null) => void;
}

export function MemberRow({ member, isMe, isLast, onOpen, onMenu }: Props) {
  const { memberRef, role } = member;
  const row = useRef<View>(null);
  const name = usePersonName(memberRef);
  const avatar = usePersonAvatar(memberRef);
  const isOwner = role === 'owner';
  const openMenu = onMenu && (() => onMenu(row.current));
  return (
    <MenuArea onMenu={openMenu} isPressable>
      <Pressable
        ref={row}
        role="button"
        delayLongPress={LONG_PRESS_MS}
        onLongPress={openMenu}
        onPress={onOpen}
        style={({ pressed }) => [styles.row, pressed && styles.pressed]}
      >
        <Avatar {...avatar} size={40} />
        <View style={[styles.rest, !isLast && styles.ruled]}>
          <AppText raw numberOfLines={1} style={styles.name}>
            {name}
          </AppText>
          {isMe && <AppText style={styles.me}>（我）</AppText>}
          {isOwner && (
            <View style={styles.badge}>
              <IconOwnerCrown12 color={C.inkAccent} />
              <AppText style={styles.owner}>群主</AppText>
            </View>
          )}
        </View>
      </Pressable>
    </MenuArea>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 58,
    paddingLeft: S.lg,
    userSelect: 'none',
  },
  pressed: { backgroundColor: C.surfaceLilacSoft },
  rest: {
    alignItems: 'center',
    alignSelf: 'stretch',
    flex: 1,
    flexDirection: 'row',
    minWidth: 0,
    paddingRight: S.lg,
  },
  ruled: { borderBottomColor: C.divider, borderBottomWidth: 1 },
  name: { ...T.bodyMedium, color: C.ink, flexShrink: 1 },
  me: { ...T.body, color: C.textSecondary, marginLeft: S.xs },
  badge: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.pill,
    flexDirection: 'row',
    gap: S.xs,
    marginLeft: S.sm,
    paddingHorizontal: S.sm,
    paddingVertical: 3,
  },
  owner: { ...T.labelMedium, color: C.inkAccent },
});
