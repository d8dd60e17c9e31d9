import { Keyboard, type KeyboardEventName, type ScrollViewProps } from 'react-native';
import { KeyboardEvents } from 'react-native-keyboard-controller';

export type KeyboardEvent = 'willShow' | 'didShow' | 'willHide' | 'didHide';

const NAMES = {
  willShow: 'keyboardWillShow',
  didShow: 'keyboardDidShow',
  willHide: 'keyboardWillHide',
  didHide: 'keyboardDidHide',
} as const satisfies Record<KeyboardEvent, KeyboardEventName>;

/** The keyboard on the screen. The browser never reports one. */
export const keyboard = {
  isVisible: (): boolean => Keyboard.isVisible(),

  /** People write without calling for a keyboard, as on a desk. */
  isAlwaysThere: (): boolean => false,

  /** Takes the focus from the text field, also in the browser. */
  dismiss: (): void => Keyboard.dismiss(),

  /** The height is 0 when it hides. */
  on(event: KeyboardEvent, listener: (height: number) => void): () => void {
    // React Native's own events lack the "will" half on Android.
    const subscription = KeyboardEvents.addListener(NAMES[event], ({ height }) =>
      listener(event.endsWith('Hide') ? 0 : height),
    );
    return () => subscription.remove();
  },
};

/** For a list below a search field. The keyboard would lie above its last rows for good. */
export const searchedList: Pick<
  ScrollViewProps,
  'keyboardDismissMode' | 'keyboardShouldPersistTaps'
> = { keyboardDismissMode: 'on-drag', keyboardShouldPersistTaps: 'handled' };
