import { type ComponentType, type ReactNode, useState } from 'react';
import { Platform, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import {
  IconChevronRight16,
  IconCopy16,
  IconMenuEdit20,
  IconMenuForward20,
  IconMenuReply20,
  IconSelect20,
  IconTranslate16,
  IconTrash24,
} from '@/components/icons';
import { FluentEmoji } from '@/components/message/fluent-emoji';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { GlassSurface } from '@/components/ui/glass-surface';
import { PageLayer } from '@/components/ui/page-layer';
import { useBackPress } from '@/hooks/use-back-press';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { InertView } from '@/platform/views/inert-view';
import { Pressable } from '@/platform/views/pressable';
import type { MessageMenuKey } from '@/services/chat/message-menu';
import { C, Glass, R, S } from '@/theme/tokens';
import { EmojiGrid } from './emoji-grid';
import { anchorLayout, EDGE_PAD, type MenuAnchor, SIDE_PAD } from './msg-menu-anchor';

export const QUICK_REACTIONS = ['❤️', '👍', '👎', '🔥', '🥰', '👏', '😄'] as const;

const ICONS: Record<MessageMenuKey, ComponentType<{ size?: number; color?: string }>> = {
  reply: IconMenuReply20,
  copy: IconCopy16,
  fwd: IconMenuForward20,
  translate: IconTranslate16,
  edit: IconMenuEdit20,
  del: IconTrash24,
  sel: IconSelect20,
};

export interface MsgMenuAction {
  key: MessageMenuKey;
  label: string;
  danger?: boolean;
  onPress: () => void;
}

interface BodyProps {
  /** Whether the pressed message is the user's own. */
  mine: boolean;
  anchor: MenuAnchor | null;
  /**
   * A copy of the message. Shown between the reactions and the actions, if there are reactions and
   * enough room.
   */
  preview: ReactNode;
  actions: readonly MsgMenuAction[];
  /** Says when the message was edited. Shown above the actions. */
  editedNote?: string;
  /** If this is missing, no reactions are offered. */
  onReact?: (emoji: string) => void;
  onClose: () => void;
}

interface Props extends BodyProps {
  visible: boolean;
}

/** The menu for a message. The conversation behind it is blurred. */
export function MsgMenuSheet({ visible, ...body }: Props) {
  // The Back button has to close the menu. Otherwise it would leave the conversation.
  useBackPress(visible, body.onClose);
  return visible ? <MenuBody {...body} /> : null;
}

export function MenuBody({
  mine,
  anchor,
  preview,
  actions,
  editedNote,
  onReact,
  onClose,
}: BodyProps) {
  const [gridOpen, setGridOpen] = useState(false);
  const [barH, setBarH] = useState(0);
  const [cardH, setCardH] = useState(0);
  const { height: winH } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();

  const placement = anchorLayout(anchor, { winH, top, bottom, barH, cardH, mine });
  const pinned = placement.centered || gridOpen ? null : placement;
  const side = mine ? styles.mine : styles.theirs;
  const react = (emoji: string) => {
    onReact?.(emoji);
    onClose();
  };

  return (
    <PageLayer opening="更多" onClose={onClose} style={styles.layer}>
      <Backdrop onPress={onClose} style={StyleSheet.absoluteFill}>
        <GlassSurface {...Glass.scrim} style={StyleSheet.absoluteFill} />
      </Backdrop>
      {pinned && anchor && preview ? (
        <InertView style={[styles.copy, side, { top: pinned.bubbleTop, width: anchor.width }]}>
          {preview}
        </InertView>
      ) : null}
      <View
        style={[
          styles.column,
          { alignItems: mine ? 'flex-end' : 'flex-start' },
          gridOpen && { paddingBottom: bottom + EDGE_PAD, paddingTop: top + EDGE_PAD },
          // The menu is invisible until its size is measured, because its place depends on that.
          anchor && !((barH || !onReact) && cardH) && styles.unmeasured,
        ]}
      >
        {onReact && (
          <View
            onLayout={({ nativeEvent }) => setBarH(nativeEvent.layout.height)}
            style={[styles.bar, pinned && [styles.pinned, side, { top: pinned.barTop }]]}
          >
            <QuickReactions onReact={react} />
            <MoreToggle open={gridOpen} onPress={() => setGridOpen(!gridOpen)} />
          </View>
        )}
        {gridOpen ? (
          <MoreReactions onReact={react} />
        ) : (
          <View
            onLayout={({ nativeEvent }) => setCardH(nativeEvent.layout.height)}
            style={[styles.card, pinned && [styles.pinned, side, { top: pinned.menuTop }]]}
          >
            {editedNote ? (
              <AppText raw style={styles.note}>
                {editedNote}
              </AppText>
            ) : null}
            {actions.map((action, index) => (
              <ActionRow
                key={action.key}
                action={action}
                divided={index > 0 || !!editedNote}
                onClose={onClose}
              />
            ))}
          </View>
        )}
      </View>
    </PageLayer>
  );
}

interface ReactProps {
  onReact: (emoji: string) => void;
}

/**
 * In a browser, moves the focus to the first reaction, so that a user who opened the menu with the
 * keyboard can go on from there.
 */
const takeFocus = (button: View | null): void => {
  if (Platform.OS === 'web') button?.focus();
};

const QuickReactions = ({ onReact }: ReactProps) =>
  QUICK_REACTIONS.map((emoji, index) => (
    <Pressable
      key={emoji}
      ref={index === 0 ? takeFocus : undefined}
      aria-label={emoji}
      hitSlop={4}
      onPress={() => onReact(emoji)}
      role="button"
      style={({ pressed }) => pressed && styles.pressedReaction}
    >
      <FluentEmoji glyph={emoji} size={26} />
    </Pressable>
  ));

function MoreToggle({ open, onPress }: { open: boolean; onPress: () => void }) {
  const t = useT();
  return (
    <Pressable
      aria-expanded={open}
      aria-label={t('更多')}
      hitSlop={4}
      onPress={onPress}
      role="button"
      style={styles.more}
    >
      <View style={open ? styles.up : styles.down}>
        <IconChevronRight16 size={17} color={C.textSlate} />
      </View>
    </Pressable>
  );
}

function MoreReactions({ onReact }: ReactProps) {
  const { height: winH } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();
  const width = Math.min(290, usePageWidth() - 2 * SIDE_PAD);
  const free = winH - top - bottom - 2 * EDGE_PAD - BAR_ROOM;
  return (
    <View style={[styles.grid, { height: Math.min(360, Math.max(80, free)), width }]}>
      <EmojiGrid cellHeight={38} pictureSize={26} onPick={onReact} />
    </View>
  );
}

interface ActionRowProps {
  action: MsgMenuAction;
  divided: boolean;
  onClose: () => void;
}

function ActionRow({ action, divided, onClose }: ActionRowProps) {
  const Icon = ICONS[action.key];
  return (
    <Pressable
      onPress={() => {
        action.onPress();
        onClose();
      }}
      role="button"
      style={({ pressed }) => [styles.row, divided && styles.divided, pressed && styles.pressedRow]}
    >
      <AppText style={[styles.label, action.danger && styles.danger]}>{action.label}</AppText>
      <View style={styles.icon}>
        <Icon size={18} color={action.danger ? C.danger : C.textSlate} />
      </View>
    </Pressable>
  );
}

/** The height of the reactions and the gap below them. */
const BAR_ROOM = 58;

const card = {
  backgroundColor: C.white,
  boxShadow: '0px 10px 30px rgba(0, 0, 0, 0.14)',
} as const;

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, elevation: 110, zIndex: 110 },
  // The copy of the message has its own distance from the screen's edge, so that of the menu,
  // `SIDE_PAD`, is taken away.
  copy: { marginHorizontal: -SIDE_PAD, position: 'absolute' },
  mine: { right: SIDE_PAD },
  theirs: { left: SIDE_PAD },
  column: {
    flex: 1,
    gap: 10,
    justifyContent: 'center',
    paddingHorizontal: SIDE_PAD,
    pointerEvents: 'box-none',
  },
  unmeasured: { opacity: 0 },
  pinned: { position: 'absolute' },
  bar: {
    ...card,
    alignItems: 'center',
    borderRadius: R.pill,
    flexDirection: 'row',
    gap: S.sm,
    paddingHorizontal: S.md,
    paddingVertical: S.sm,
  },
  pressedReaction: { opacity: 0.6 },
  more: {
    alignItems: 'center',
    backgroundColor: C.dividerAlt,
    borderRadius: 16,
    height: 32,
    justifyContent: 'center',
    width: 32,
  },
  down: { transform: [{ rotate: '90deg' }] },
  up: { transform: [{ rotate: '-90deg' }] },
  grid: { ...card, borderRadius: R.lg, overflow: 'hidden', paddingVertical: S.xs },
  card: { ...card, borderRadius: R.lg, overflow: 'hidden', width: 232 },
  note: {
    color: C.textTertiary,
    fontSize: 12,
    lineHeight: 14.4,
    paddingHorizontal: S.lg,
    paddingVertical: S.sm,
  },
  row: { alignItems: 'center', flexDirection: 'row', height: 44, paddingHorizontal: S.lg },
  divided: { borderTopColor: C.divider, borderTopWidth: 1 },
  pressedRow: { backgroundColor: C.conversationSelected },
  label: { color: C.ink, flex: 1, fontSize: 15, lineHeight: 18 },
  danger: { color: C.danger },
  icon: { alignItems: 'center', width: 19 },
});
