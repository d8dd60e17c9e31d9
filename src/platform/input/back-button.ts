import { BackHandler } from 'react-native';

/**
 * The system's back button, in the browser the Escape key. The newest listener is asked first; true
 * ends the matter there. Gives the function that removes the listener.
 */
export function onBackButton(listener: () => boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', listener);
  return () => subscription.remove();
}
