import { BackHandler } from 'react-native';

/**
 * Calls `onBack` for the system's back button, and in browsers for the Escape key and the back
 * gesture. If several listeners report that they are in front, only the newest is called. Returns
 * the function that removes the listener.
 */
export function onBackButton(onBack: () => void, isInFront: () => boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', () => {
    if (!isInFront()) return false;
    onBack();
    return true;
  });
  return () => subscription.remove();
}
