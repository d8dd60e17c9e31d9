import type { ReactNode } from 'react';
import type { ScrollViewProps, StyleProp, ViewStyle } from 'react-native';
import {
  KeyboardAwareScrollView as AwareScrollView,
  KeyboardProvider as ControllerProvider,
  KeyboardGestureArea as GestureArea,
  KeyboardStickyView as StickyView,
  useKeyboardHandler,
} from 'react-native-keyboard-controller';

/** Has to wrap all screens once. The other components in this file need it. */
export function KeyboardProvider({ children }: { children: ReactNode }): ReactNode {
  return <ControllerProvider>{children}</ControllerProvider>;
}

/** Keeps the focused field above the keyboard, with room for an error text below the field. */
export function KeyboardScrollView(props: ScrollViewProps): ReactNode {
  return <AwareScrollView bottomOffset={48} keyboardShouldPersistTaps="handled" {...props} />;
}

export interface KeyboardGestureAreaProps {
  /** The `nativeID` of the text field whose keyboard can be dragged away in this area. */
  inputId: string;
  /** A drag begins to move the keyboard when the finger is this far above it, in points. */
  offset: number;
  enabled: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Lets a drag move the keyboard. In the browser this is a plain view. */
export function KeyboardGestureArea({
  inputId,
  enabled,
  ...props
}: KeyboardGestureAreaProps): ReactNode {
  return (
    <GestureArea
      enableSwipeToDismiss={enabled}
      interpolator="ios"
      showOnSwipeUp={false}
      textInputNativeID={inputId}
      {...props}
    />
  );
}

export interface KeyboardStickyViewProps {
  /** How far the view is moved down from its place, with the keyboard closed and open. */
  offset: { closed: number; opened: number };
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Stays on top of the keyboard. In the browser this is a plain view. */
export function KeyboardStickyView(props: KeyboardStickyViewProps): ReactNode {
  return <StickyView {...props} />;
}

/**
 * Calls a worklet for each frame in which the keyboard moves. `progress` goes from 0 (hidden) to 1.
 * In the browser the worklet is never called.
 */
export function useKeyboardFrames(
  onFrame: (frame: { height: number; progress: number }) => void,
): void {
  useKeyboardHandler({ onMove: onFrame, onInteractive: onFrame, onEnd: onFrame }, [onFrame]);
}
