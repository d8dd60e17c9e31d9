import type { View } from 'react-native';

/**
 * Keeps the Tab key within a dialog, menu or page that covers another page. `_cover` is the
 * covering page itself or, for a dialog or menu, the area around it. The returned function ends
 * this and gives the focus back. Does nothing on phones.
 */
export const coverPage =
  (_cover: View): (() => void) =>
  () => {};
