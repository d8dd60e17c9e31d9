import type { ReactNode } from 'react';
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import {
  IconCheck20,
  IconEyeOff20,
  IconMuteMenu20,
  IconMuteOff24,
  IconPinMenu20,
  IconTrashMenu20,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { GlassSurface } from '@/components/ui/glass-surface';
import { PageLayer } from '@/components/ui/page-layer';
import { useBackPress } from '@/hooks/use-back-press';
import { InertView } from '@/platform/views/inert-view';
import type { ConvMenuHandlers, ConvMenuState } from '@/state/conv-overlay';
import { C, Glass } from '@/theme/tokens';
import { actionMenuTop } from './action-menu-placement';

const ITEM_H = 47;
const ITEM_PAD = 16;
const CARD_PAD = 2.5;
const RED = '#EF4444';

interface Props {
  state: ConvMenuState | null;
  handlers: ConvMenuHandlers;
  onClose: () => void;
}

/**
 * The menu for a row of the chat list. The row stays visible, and the page behind it is blurred.
 */
export function ConversationActionMenu({ state, handlers, onClose }: Props) {
  const { height: windowHeight } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  useBackPress(state !== null, onClose);
  if (!state) return null;

  const { row, rowTop, rowHeight } = state;
  const items = menuItems(state, handlers);
  const cardHeight = items.length * ITEM_H + 2 * CARD_PAD;
  const top = actionMenuTop({ rowTop, rowHeight, cardHeight, windowHeight, insets });
  return (
    <PageLayer opening="更多" onClose={onClose} style={styles.layer}>
      <Backdrop onPress={onClose} style={StyleSheet.absoluteFill}>
        <GlassSurface {...Glass.scrim} style={StyleSheet.absoluteFill} />
      </Backdrop>
      <InertView style={[styles.row, { height: rowHeight, top: rowTop }]}>{row}</InertView>
      <View role="menu" style={[styles.card, { top }]}>
        {items.map(({ label, icon, color, onPress }, index) => (
          <Pressable
            key={label}
            role="menuitem"
            onPress={() => {
              onClose();
              onPress();
            }}
            style={({ pressed }) => [styles.item, pressed && styles.pressed]}
          >
            <View style={styles.icon}>{icon}</View>
            <AppText style={[styles.label, { color }]}>{label}</AppText>
            {index < items.length - 1 && <View style={styles.line} />}
          </Pressable>
        ))}
      </View>
    </PageLayer>
  );
}

interface Item {
  label: string;
  icon: ReactNode;
  color?: string;
  onPress: () => void;
}

function menuItems({ pinned, muted }: ConvMenuState, handlers: ConvMenuHandlers): Item[] {
  const MuteIcon = muted ? IconMuteOff24 : IconMuteMenu20;
  return [
    {
      label: pinned ? '取消置顶' : '置顶',
      icon: <IconPinMenu20 color={C.inkSheet} />,
      onPress: handlers.onTogglePin,
    },
    {
      label: muted ? '取消免打扰' : '免打扰',
      icon: <MuteIcon size={20} color={C.inkSheet} />,
      onPress: handlers.onToggleMute,
    },
    {
      label: '标记已读',
      icon: <IconCheck20 color={C.inkAccent} />,
      onPress: handlers.onMarkRead,
    },
    { label: '隐藏会话', icon: <IconEyeOff20 color={C.inkSheet} />, onPress: handlers.onHide },
    {
      label: '删除',
      icon: <IconTrashMenu20 color={RED} />,
      color: RED,
      onPress: handlers.onDelete,
    },
  ];
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, elevation: 100, zIndex: 100 },
  row: {
    backgroundColor: C.surfaceLilacSoft,
    justifyContent: 'center',
    left: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
  },
  card: {
    backgroundColor: C.white,
    borderRadius: 14,
    boxShadow: '0px 10px 30px rgba(0, 0, 0, 0.16)',
    left: 54,
    overflow: 'hidden',
    paddingVertical: CARD_PAD,
    position: 'absolute',
    width: 212,
  },
  item: {
    alignItems: 'center',
    flexDirection: 'row',
    height: ITEM_H,
    paddingLeft: ITEM_PAD,
    paddingRight: 10,
  },
  pressed: { backgroundColor: C.bgPage },
  icon: { alignItems: 'center', width: 20 },
  label: { color: C.inkSheet, flex: 1, fontSize: 15, lineHeight: 18, marginLeft: 14 },
  line: {
    backgroundColor: C.dividerAlt,
    bottom: 0,
    height: 1,
    left: ITEM_PAD,
    position: 'absolute',
    right: 0,
  },
});
