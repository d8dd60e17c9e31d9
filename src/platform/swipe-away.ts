import { Platform } from 'react-native';

/** Android also takes the app's root down and builds it anew when texts become larger, for example. */
const REBUILT_WITHIN_MS = 2000;

let leaving: ReturnType<typeof setTimeout> | undefined;

/**
 * For the app's root, together with the end that this returns. Whoever swipes the app away takes the
 * root down, but Android lets a call go on without it. An iPhone ends the whole app, and the browser's
 * Back can build the root anew while everybody stays.
 */
export function watchSwipeAway(onSwipedAway: () => void): () => void {
  clearTimeout(leaving);
  return () => {
    if (Platform.OS === 'android') leaving = setTimeout(onSwipedAway, REBUILT_WITHIN_MS);
  };
}
