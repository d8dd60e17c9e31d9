import { AccessibilityInfo, type View } from 'react-native';

/**
 * After this time a new view can be found by screen readers, and menus have reached their place.
 */
const DRAWN_MS = 300;

/** Makes screen readers say the text, wherever their focus is. */
export const announce = (text: string): void =>
  // Without `queue` an iPhone drops the text and reads the name of the pressed button.
  AccessibilityInfo.announceForAccessibilityWithOptions(text, { queue: true });

/**
 * Moves the screen reader's focus to the view after a short delay. Returns the function that
 * cancels this.
 */
export function leadReaderTo(view: View): () => void {
  const timer = setTimeout(() => AccessibilityInfo.sendAccessibilityEvent(view, 'focus'), DRAWN_MS);
  return () => clearTimeout(timer);
}
