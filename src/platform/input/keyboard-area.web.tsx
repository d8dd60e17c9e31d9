import { ScrollView, View } from 'react-native';
import type * as Phones from './keyboard-area';

export const KeyboardProvider: typeof Phones.KeyboardProvider = ({ children }) => children;

/** Browsers keep the focused field visible by themselves. */
export const KeyboardScrollView: typeof Phones.KeyboardScrollView = (props) => (
  <ScrollView keyboardShouldPersistTaps="handled" {...props} />
);

export const KeyboardGestureArea: typeof Phones.KeyboardGestureArea = ({ style, children }) => (
  <View style={style}>{children}</View>
);

export const KeyboardStickyView: typeof Phones.KeyboardStickyView = ({ style, children }) => (
  <View style={style}>{children}</View>
);

export const useKeyboardFrames: typeof Phones.useKeyboardFrames = () => {};
