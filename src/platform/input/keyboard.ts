import { Keyboard, type KeyboardEventName, type ScrollViewProps } from 'react-native';
import { KeyboardEvents } from 'react-native-keyboard-controller';

export type KeyboardEvent = 'willShow' | 'didShow' | 'willHide' | 'didHide';

const NAMES = {
  willShow: 'keyboardWillShow',
  didShow: 'keyboardDidShow',
  willHide: 'keyboardWillHide',
  didHide: 'keyboardDidHide',
} as const satisfies Record<KeyboardEvent, KeyboardEventName>;

/** The on-screen keyboard. In the browser it never reports anything. */
export const keyboard = {
  isVisible: (): boolean => Keyboard.isVisible(),

  /** Whether people type without opening an on-screen keyboard, as on a computer. */
  isAlwaysThere: (): boolean => false,

  /** Takes the focus away from the text field, also in the browser. */
  dismiss: (): void => Keyboard.dismiss(),

  /** The listener gets the keyboard's height, or 0 when it hides. */
  on(event: KeyboardEvent, listener: (height: number) => void): () => void {
    // React Native's own keyboard events can't be used: on Android there are none before the
    // keyboard begins to move.
    const subscription = KeyboardEvents.addListener(NAMES[event], ({ height }) =>
      listener(event.endsWith('Hide') ? 0 : height),
    );
    return () => subscription.remove();
  },
};

/**
 * The props of a list below a search field. Scrolling hides the keyboard, which would otherwise
 * always cover the last rows.
 */
export const searchedList: Pick<
  ScrollViewProps,
  'keyboardDismissMode' | 'keyboardShouldPersistTaps'
> = { keyboardDismissMode: 'on-drag', keyboardShouldPersistTaps: 'handled' };
