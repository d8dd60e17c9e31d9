import { Platform } from 'react-native';

/**
 * How long to wait for the app's root to return before the user counts as gone. Android destroys
 * the root when the app is swiped away, but also, for example, when the text size changes, and then
 * rebuilds it at once.
 */
const REBUILT_WITHIN_MS = 2000;

let leaving: ReturnType<typeof setTimeout> | undefined;

/**
 * Calls the listener when the user swipes the app away on Android, where a call would continue
 * without a screen. Call this function when the app's root is mounted, and the returned one when it
 * is unmounted. An iPhone ends the whole app instead, and in the browser the root can be rebuilt
 * although nobody has left.
 *
 * The listener waits until it is certain that the root isn't rebuilt. But without a screen, Android
 * stops the app's timers unless a call has its foreground service. So if `hasService` returns
 * false, the listener is called at once.
 */
export function watchSwipeAway(onSwipedAway: () => void, hasService: () => boolean): () => void {
  clearTimeout(leaving);
  return () => {
    if (Platform.OS !== 'android') return;
    if (hasService()) leaving = setTimeout(onSwipedAway, REBUILT_WITHIN_MS);
    else onSwipedAway();
  };
}
