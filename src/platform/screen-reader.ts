import { AccessibilityInfo, type View } from 'react-native';

/** Until what has just been drawn can be found, and menus have come to their place. */
const DRAWN_MS = 300;

/** Screen readers say it, wherever they are. */
export const announce = (text: string): void =>
  // Otherwise an iPhone drops it for the name of what was pressed.
  AccessibilityInfo.announceForAccessibilityWithOptions(text, { queue: true });

/** Screen readers go on from there. Gives the function that keeps them where they are after all. */
export function leadReaderTo(view: View): () => void {
  const timer = setTimeout(() => AccessibilityInfo.sendAccessibilityEvent(view, 'focus'), DRAWN_MS);
  return () => clearTimeout(timer);
}
