import { type ReactNode, useEffect, useRef, useState } from 'react';
import {
  Animated,
  PanResponder,
  type PanResponderGestureState,
  Platform,
  Pressable,
  type StyleProp,
  StyleSheet,
  type TextStyle,
  View,
  type ViewStyle,
} from 'react-native';
import { useT } from '@/i18n/i18n';
import { useLasting } from '@/lib/use-lasting';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { C } from '@/theme/tokens';
import { AppText } from './app-text';
import {
  SWIPE_START,
  settleConversationSwipe,
  shouldCaptureConversationSwipe,
} from './swipe-rules';

/** Speed, in points per millisecond, above which even a short swipe opens the row. */
const FLICK = 0.5;

export interface SwipeAction {
  key: string;
  label: string;
  color: string;
  icon?: ReactNode;
  onPress: () => void;
}

interface SwipeRowProps {
  /** Ordered from left to right. */
  actions: readonly SwipeAction[];
  children: ReactNode;
  /**
   * Whether the actions are uncovered. A swipe only calls `onOpenChange`; the row moves when the
   * caller changes this value.
   */
  open: boolean;
  onGrab: () => void;
  onOpenChange: (open: boolean) => void;
  onHorizontalSwipeChange?: (swiping: boolean) => void;
  /**
   * How far a swipe must go to open or close the row. Without this value, it is half the actions'
   * width, and a flick to the left opens the row, too.
   */
  settleDistance?: number;
  /**
   * Takes sideways swipes before the row's content can, and keeps the list from scrolling during
   * one.
   */
  lockVerticalScroll?: boolean;
  buttonWidth?: number;
  labelStyle?: StyleProp<TextStyle>;
}

/**
 * A row whose actions appear when it is swiped to the left, or when the Tab key moves to one of
 * them. Their icons and labels are drawn only then, because a list can have hundreds of rows.
 */
export function SwipeRow({ children, labelStyle, buttonWidth = 76, ...props }: SwipeRowProps) {
  const t = useT();
  const { actions, open, onOpenChange } = props;
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);
  const { x, swiping, isUncovered, panHandlers } = useSwipe(props, buttonWidth * actions.length);

  return (
    <View style={isUncovered && styles.row}>
      <Animated.View
        {...panHandlers}
        style={[
          styles.content,
          swiping && styles.swiping,
          isUncovered && { transform: [{ translateX: x }] },
        ]}
      >
        {children}
      </Animated.View>
      <View
        // Hides the actions from phones' screen readers while the row covers them: they would be
        // found, but couldn't be pressed.
        aria-hidden={Platform.OS !== 'web' && !isUncovered}
        style={styles.actions}
      >
        {actions.map(({ key, label, color, icon, onPress }) => (
          <Pressable
            key={key}
            role="button"
            aria-label={t(label)}
            // Opens the row when the Tab key moves the focus to an action, which the row's content
            // would otherwise cover.
            onFocus={() => {
              clearTimeout(leaving.current);
              if (!open) onOpenChange(true);
            }}
            // Closes the row, unless the focus moves on to another of its actions.
            onBlur={() => {
              leaving.current = setTimeout(() => open && onOpenChange(false));
            }}
            onPress={() => {
              onOpenChange(false);
              onPress();
            }}
            style={({ pressed }) => [
              styles.action,
              { width: buttonWidth },
              isUncovered && { backgroundColor: color },
              pressed && styles.pressed,
            ]}
          >
            {isUncovered && (
              <>
                {icon}
                <AppText style={[styles.label, labelStyle]}>{label}</AppText>
              </>
            )}
          </Pressable>
        ))}
      </View>
    </View>
  );
}

type SwipeProps = Omit<SwipeRowProps, 'children' | 'labelStyle' | 'buttonWidth'>;

/** Handles the swipe. `x` is the position of the content: 0 when closed, `-width` when open. */
function useSwipe(props: SwipeProps, width: number) {
  const [x] = useState(() => new Animated.Value(0));
  // The responder is created only once, so it reads the current props from here.
  const { now } = useLasting({ now: () => ({ ...props, width }) });

  const { open } = props;
  const [isUncovered, setUncovered] = useState(open);
  const isAtRest = useRef(!open);
  const [move] = useState(() => ({
    begin(): void {
      isAtRest.current = false;
      setUncovered(true);
    },
    springTo(toValue: number): void {
      const motion = { toValue, bounciness: 0, speed: 18, useNativeDriver: NATIVE_DRIVER };
      Animated.spring(x, motion).start(({ finished }) => {
        if (!finished || toValue !== 0) return;
        isAtRest.current = true;
        setUncovered(false);
      });
    },
  }));
  useEffect(() => {
    if (open) move.begin();
    if (!isAtRest.current) move.springTo(open ? -width : 0);
  }, [open, width, move]);

  const [swiping, setSwiping] = useState(false);
  const [responder] = useState(() => createResponder(x, now, move, setSwiping));
  return { x, swiping, isUncovered, panHandlers: responder.panHandlers };
}

interface Move {
  /** Called before the content uncovers the actions. */
  begin(): void;
  springTo(place: number): void;
}

function createResponder(
  x: Animated.Value,
  now: () => SwipeProps & { width: number },
  { begin, springTo }: Move,
  setSwiping: (swiping: boolean) => void,
) {
  const rest = () => (now().open ? -now().width : 0);

  // The gesture's distance restarts at 0 when the row takes it over, but the earlier movement is
  // part of the swipe.
  let movedBeforeGrab = 0;
  function grabs(takes: boolean, dx: number): boolean {
    if (takes) movedBeforeGrab = dx;
    return takes;
  }

  function tellSwiping(swiping: boolean): void {
    setSwiping(swiping);
    now().onHorizontalSwipeChange?.(swiping);
  }

  function wantsOpen(gesture: PanResponderGestureState): boolean {
    const { open, settleDistance, width } = now();
    const dx = movedBeforeGrab + gesture.dx;
    if (settleDistance !== undefined) return settleConversationSwipe(open, dx, settleDistance);
    return rest() + dx < -width / 2 || gesture.vx < -FLICK;
  }

  return PanResponder.create({
    onMoveShouldSetPanResponderCapture: (_, { dx, dy }) =>
      grabs(!!now().lockVerticalScroll && shouldCaptureConversationSwipe(now().open, dx, dy), dx),
    onMoveShouldSetPanResponder: (_, { dx, dy }) =>
      grabs(
        !now().lockVerticalScroll &&
          Math.abs(dx) > SWIPE_START &&
          Math.abs(dx) > 1.6 * Math.abs(dy),
        dx,
      ),
    onPanResponderTerminationRequest: () => !now().lockVerticalScroll,

    onPanResponderGrant() {
      x.stopAnimation();
      begin();
      now().onGrab();
      tellSwiping(true);
    },
    onPanResponderMove(_, { dx }) {
      const place = rest() + dx + catchUp(movedBeforeGrab, dx);
      x.setValue(Math.min(0, Math.max(-now().width, place)));
    },
    onPanResponderRelease(_, gesture) {
      const { open, onOpenChange } = now();
      const wanted = wantsOpen(gesture);
      onOpenChange(wanted);
      if (wanted === open) springTo(rest());
      tellSwiping(false);
    },
    onPanResponderTerminate() {
      springTo(rest());
      tellSwiping(false);
    },
  });
}

/**
 * How far to move the content in addition to the finger. The row takes over a swipe late, when the
 * finger has already moved `missed` points. The content makes up for them gradually instead of
 * jumping.
 */
const catchUp = (missed: number, dx: number): number =>
  missed && missed * Math.min(1, Math.abs(dx / missed) / 2);

const styles = StyleSheet.create({
  row: { overflow: 'hidden' },
  content: {
    // The browser may only scroll up and down. If it handled sideways swipes too, it would report
    // the finger's last position late, during the next swipe.
    touchAction: 'pan-y',
    userSelect: 'none',
    zIndex: 1,
  } as ViewStyle,
  // Browsers turn the end of a swipe into a click on the element under the mouse, so nothing inside
  // the row takes clicks meanwhile.
  swiping: { pointerEvents: 'box-only' },
  actions: {
    ...StyleSheet.absoluteFill,
    flexDirection: 'row',
    justifyContent: 'flex-end',
    pointerEvents: 'box-none',
  },
  action: { alignItems: 'center', gap: 6, justifyContent: 'center' },
  pressed: { opacity: 0.82 },
  label: { color: C.white, fontSize: 12, fontWeight: '400', lineHeight: 14.4 },
});
