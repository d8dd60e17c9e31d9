import type { ReactNode } from 'react';
import type { ScrollViewProps, StyleProp, ViewStyle } from 'react-native';
import {
  KeyboardAwareScrollView as AwareScrollView,
  KeyboardProvider as ControllerProvider,
  KeyboardGestureArea as GestureArea,
  KeyboardStickyView as StickyView,
  useKeyboardHandler,
} from 'react-native-keyboard-controller';

/** Once around all screens. The others need it. */
export function KeyboardProvider({ children }: { children: ReactNode }): ReactNode {
  return <ControllerProvider>{children}</ControllerProvider>;
}

/** Keeps the field in focus above the keyboard, with some room for what is said about it. */
export function KeyboardScrollView(props: ScrollViewProps): ReactNode {
  return <AwareScrollView bottomOffset={48} keyboardShouldPersistTaps="handled" {...props} />;
}

export interface KeyboardGestureAreaProps {
  /** The `nativeID` of the text field whose keyboard can be dragged away here. */
  inputId: string;
  /** Height above the keyboard at which a drag already moves it. */
  offset: number;
  enabled: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** In the browser a plain view. */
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
  /** Added to its place at the bottom, downwards, by the state of the keyboard. */
  offset: { closed: number; opened: number };
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Rides on the keyboard. In the browser a plain view. */
export function KeyboardStickyView(props: KeyboardStickyViewProps): ReactNode {
  return <StickyView {...props} />;
}

/**
 * Calls a worklet for each frame in which the keyboard moves; `progress` goes from 0 (hidden) to 1.
 * Never in the browser.
 */
export function useKeyboardFrames(
  onFrame: (frame: { height: number; progress: number }) => void,
): void {
  useKeyboardHandler({ onMove: onFrame, onInteractive: onFrame, onEnd: onFrame }, [onFrame]);
}
