import { BackHandler } from 'react-native';

/**
 * The system's back button, in the browser the Escape key. Of those in front, only the one that came
 * last is called. Gives the function that removes the listener.
 */
export function onBackButton(onBack: () => void, isInFront: () => boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', () => {
    if (!isInFront()) return false;
    onBack();
    return true;
  });
  return () => subscription.remove();
}
