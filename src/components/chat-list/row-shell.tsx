import { type ReactNode, useRef } from 'react';
import { Pressable, StyleSheet, type View } from 'react-native';
import { IconEyeOff20, IconMuteMenu20, IconTrashMenu20 } from '@/components/icons';
import { SwipeRow } from '@/components/ui/swipe-row';
import { useT } from '@/i18n/i18n';
import { MenuArea } from '@/platform/views/menu-area';
import type { Conversation } from '@/services/chat/chat-records';
import { C } from '@/theme/tokens';
import type { ConvRowControl } from './row-control';

const SETTLE_DISTANCE = 24;
const LONG_PRESS_MS = 320;

const ICON = { color: C.white, size: 24 };
const MUTE = {
  key: 'mute',
  label: '免打扰',
  color: '#8E8E93',
  icon: <IconMuteMenu20 {...ICON} />,
};
const HIDE = { key: 'hide', label: '隐藏', color: '#F59E0B', icon: <IconEyeOff20 {...ICON} /> };
const DELETE = { key: 'del', label: '删除', color: C.danger, icon: <IconTrashMenu20 {...ICON} /> };

interface Props {
  c: Conversation;
  /** The conversation's name in the dialog that confirms a deletion. */
  title: string;
  ctl: ConvRowControl;
  onOpen: () => void;
  children: ReactNode;
}

/** Adds the swipe buttons and the menu to a row of the chat list. */
export function RowShell({ c, title, ctl, onOpen, children }: Props) {
  const t = useT();
  const area = useRef<View>(null);
  const openMenu = () =>
    area.current?.measureInWindow((_x, top) => ctl.onLongPress(c, title, children, top));

  const actions = [
    { ...MUTE, onPress: () => ctl.onMute(c) },
    { ...HIDE, onPress: () => ctl.onHide(c) },
    { ...DELETE, onPress: () => ctl.onDelete(c, title) },
  ];

  return (
    <SwipeRow
      actions={actions}
      open={ctl.openSwipeId === c.id}
      onGrab={() => {
        if (ctl.openSwipeId !== c.id) ctl.setOpenSwipeId(null);
      }}
      onOpenChange={(open) => ctl.setOpenSwipeId(open ? c.id : null)}
      onHorizontalSwipeChange={ctl.onSwipeActiveChange}
      settleDistance={SETTLE_DISTANCE}
      lockVerticalScroll
    >
      <MenuArea onMenu={openMenu}>
        <Pressable
          ref={area}
          role="button"
          // Screen readers on phones offer the swipe buttons as actions, because swiping doesn't
          // work with them.
          accessibilityActions={actions.map(({ key, label }) => ({ name: key, label: t(label) }))}
          onAccessibilityAction={({ nativeEvent }) =>
            actions.find(({ key }) => key === nativeEvent.actionName)?.onPress()
          }
          delayLongPress={LONG_PRESS_MS}
          onLongPress={openMenu}
          onPress={() => {
            ctl.setOpenSwipeId(null);
            onOpen();
          }}
          style={({ pressed }) => [styles.area, pressed && styles.pressed]}
        >
          {children}
        </Pressable>
      </MenuArea>
    </SwipeRow>
  );
}

const styles = StyleSheet.create({
  area: { backgroundColor: C.bgPage },
  pressed: { backgroundColor: C.surfaceLilacSoft },
});
