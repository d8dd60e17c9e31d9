import type { View } from 'react-native';

/**
 * Something covers the page: the area around a dialog or a menu, or another page. Until the function
 * that it gives is called, the Tab key stays in front; then the keyboard is back where it was. On
 * phones it does nothing.
 */
export const coverPage =
  (_cover: View): (() => void) =>
  () => {};
