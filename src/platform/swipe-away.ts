import { Platform } from 'react-native';

/**
 * Android also destroys the app's root if the text size changes, for example, but then rebuilds it
 * at once. If it isn't there again after this time, the user has left.
 */
const REBUILT_WITHIN_MS = 2000;

let leaving: ReturnType<typeof setTimeout> | undefined;

/**
 * Calls the listener when the user swipes the app away on Android, where a call would continue
 * without a screen. To be called when the app's root is mounted. The returned function has to be
 * called when it is unmounted. An iPhone ends the whole app instead, and in the browser the root
 * can be rebuilt although nobody has left.
 *
 * Without a screen, Android stops the app's timers unless a call has its foreground service.
 * `hasService` tells whether it has. Otherwise the listener is called at once.
 */
export function watchSwipeAway(onSwipedAway: () => void, hasService: () => boolean): () => void {
  clearTimeout(leaving);
  return () => {
    if (Platform.OS !== 'android') return;
    if (hasService()) leaving = setTimeout(onSwipedAway, REBUILT_WITHIN_MS);
    else onSwipedAway();
  };
}
