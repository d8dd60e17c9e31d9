import type { View } from 'react-native';

/**
 * Keeps the Tab key within a dialog, menu or page that covers another page. Takes the area around a
 * dialog or menu, or the covering page. The returned function ends this and gives the focus back.
 * Does nothing on phones.
 */
export const coverPage =
  (_cover: View): (() => void) =>
  () => {};
