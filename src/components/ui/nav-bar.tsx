import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconChevronLeft24 } from '@/components/icons';
import { useT } from '@/i18n/i18n';
import { badgeCount } from '@/lib/badge-count';
import { goBack } from '@/navigation/go-back';
import { Pressable } from '@/platform/views/pressable';
import { C, S } from '@/theme/tokens';
import { AppText } from './app-text';

export const NAV_HEIGHT = 52;
/** Height and smallest width of the back button and of the space for it. */
export const NAV_SLOT = 44;
/** Smallest width of the space for buttons at the end of the bar. */
export const NAV_SLOT_RIGHT = 120;
/** Smallest distance between the title and each edge of the bar. */
const TITLE_INSET = 58;
/** Distance between an edge of the bar and the button next to it. */
const BUTTON_INSET = 16;
const TITLE_GAP = 6;

export interface NavBarProps {
  title?: string;
  height?: number;
  /** Without this function the back button leaves the page by itself. `null` removes the button. */
  onBack?: (() => void) | null;
  /** Replaces the back button, for example by "取消". */
  left?: ReactNode;
  /** Replaces the title. */
  center?: ReactNode;
  right?: ReactNode;
}

export function NavBar({
  title,
  height = NAV_HEIGHT,
  onBack = goBack,
  left,
  center,
  right,
}: NavBarProps) {
  const [leftWidth, setLeftWidth] = useState(0);
  const [rightWidth, setRightWidth] = useState(0);
  return (
    <View style={[styles.bar, { height }]}>
      {title && !center ? (
        <View style={styles.titleBox}>
          <TitleEdge button={left ? leftWidth : 0} />
          <AppText role="heading" numberOfLines={2} style={styles.title}>
            {title}
          </AppText>
          <TitleEdge button={rightWidth} />
        </View>
      ) : null}
      {left ? (
        <View style={styles.left}>
          <View onLayout={({ nativeEvent }) => setLeftWidth(nativeEvent.layout.width)}>{left}</View>
        </View>
      ) : (
        <View style={styles.slot}>{onBack && <BackButton onPress={onBack} />}</View>
      )}
      <View style={styles.center}>{center}</View>
      <View style={styles.right}>
        <View onLayout={({ nativeEvent }) => setRightWidth(nativeEvent.layout.width)}>{right}</View>
      </View>
    </View>
  );
}

/** Keeps the title centred as long as both buttons leave enough room. */
const TitleEdge = ({ button }: { button: number }) => (
  <View
    style={[
      styles.titleEdge,
      { minWidth: Math.max(TITLE_INSET, BUTTON_INSET + button + TITLE_GAP) },
    ]}
  />
);

interface BackButtonProps {
  onPress: () => void;
  disabled?: boolean;
  /** Number of unread messages on the page that the back button leads to. */
  unread?: number;
}

export function BackButton({ onPress, disabled = false, unread = 0 }: BackButtonProps) {
  const t = useT();
  const count = unread > 0 ? badgeCount(unread) : '';
  return (
    <Pressable
      role="button"
      aria-label={`${t('返回')} ${count}`.trim()}
      disabled={disabled}
      hitSlop={8}
      onPress={onPress}
      style={styles.back}
    >
      <IconChevronLeft24 color={C.textSlate} />
      {unread > 0 && (
        <AppText raw style={styles.unread}>
          {count}
        </AppText>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  bar: { alignItems: 'center', flexDirection: 'row', paddingHorizontal: 6 },
  titleBox: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    flexDirection: 'row',
    pointerEvents: 'none',
  },
  titleEdge: { flexBasis: 0, flexGrow: 1 },
  title: {
    color: C.ink,
    flexShrink: 1,
    fontSize: 17,
    fontWeight: '500',
    lineHeight: 20.4,
    textAlign: 'center',
  },
  slot: { alignItems: 'center', height: NAV_SLOT, justifyContent: 'center', width: NAV_SLOT },
  back: {
    alignItems: 'center',
    flexDirection: 'row',
    height: NAV_SLOT,
    minWidth: NAV_SLOT,
    paddingLeft: 10,
  },
  unread: { color: C.textSlate, fontSize: 14, lineHeight: 16.8, marginLeft: S.xxs },
  left: {
    alignItems: 'flex-start',
    flexShrink: 0,
    height: NAV_SLOT,
    justifyContent: 'center',
    minWidth: NAV_SLOT,
    paddingLeft: 10,
  },
  center: { flex: 1 },
  right: {
    alignItems: 'flex-end',
    height: NAV_SLOT,
    justifyContent: 'center',
    minWidth: NAV_SLOT_RIGHT,
    paddingRight: 10,
  },
});
