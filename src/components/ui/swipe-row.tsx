import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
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
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { C } from '@/theme/tokens';
import { AppText } from './app-text';
import {
  SWIPE_START,
  settleConversationSwipe,
  shouldCaptureConversationSwipe,
} from './swipe-rules';

/** Points per millisecond above which a swipe opens the row, however short it was. */
const FLICK = 0.5;

export interface SwipeAction {
  key: string;
  label: string;
  color: string;
  icon?: ReactNode;
  onPress: () => void;
}

interface SwipeRowProps {
  /** From left to right. */
  actions: readonly SwipeAction[];
  children: ReactNode;
  /** The row asks for a change through `onOpenChange` and moves when this one changes. */
  open: boolean;
  onGrab: () => void;
  onOpenChange: (open: boolean) => void;
  onHorizontalSwipeChange?: (swiping: boolean) => void;
  /** How far a swipe must go to change the row. Without it half the actions' width, or a flick. */
  settleDistance?: number;
  /** Takes sideways swipes before the content can, and doesn't let the list scroll during one. */
  lockVerticalScroll?: boolean;
  buttonWidth?: number;
  labelStyle?: StyleProp<TextStyle>;
}

/**
 * A swipe to the left uncovers actions behind the end of the row. Until then nothing of them is
 * drawn, since a list moves hundreds of rows at once; the keyboard reaches them all the same.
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
        // Phones' screen readers would find them behind each row, where they can't be pressed.
        aria-hidden={Platform.OS !== 'web' && !isUncovered}
        style={styles.actions}
      >
        {actions.map(({ key, label, color, icon, onPress }) => (
          <Pressable
            key={key}
            role="button"
            aria-label={t(label)}
            // Reached by the keyboard, it would lie behind the content.
            onFocus={() => {
              clearTimeout(leaving.current);
              if (!open) onOpenChange(true);
            }}
            // The focus may only go on to the next action.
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

/** `x` is the place of the content: 0 when closed, `-width` when open. */
function useSwipe(props: SwipeProps, width: number) {
  const [x] = useState(() => new Animated.Value(0));
  // One responder serves the whole life of the row, and reads here what holds now.
  const latest = useRef({ ...props, width });
  useLayoutEffect(() => {
    latest.current = { ...props, width };
  });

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
  const [responder] = useState(() => createResponder(x, () => latest.current, move, setSwiping));
  return { x, swiping, isUncovered, panHandlers: responder.panHandlers };
}

interface Move {
  /** The content leaves its place. */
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

  // From then on the gesture counts anew, but what came before is part of the swipe.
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

/** The content doesn't jump to the finger: it catches up while both move twice as far again. */
const catchUp = (missed: number, dx: number): number =>
  missed && missed * Math.min(1, Math.abs(dx / missed) / 2);

const styles = StyleSheet.create({
  row: { overflow: 'hidden' },
  content: {
    // A browser that scrolls by itself delivers the finger's last place late, in the next swipe.
    touchAction: 'pan-y',
    userSelect: 'none',
    zIndex: 1,
  } as ViewStyle,
  // A browser takes the end of a swipe for a click on what lies under the mouse.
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
