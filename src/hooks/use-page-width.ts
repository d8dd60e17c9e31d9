import { useSyncExternalStore } from 'react';
import { Dimensions } from 'react-native';
import { pageWidth } from '@/platform/views/page-width';

/**
 * The width of the app's pages. It is updated when the phone is turned or the window is resized.
 */
export const usePageWidth = (): number => useSyncExternalStore(subscribe, pageWidth);

function subscribe(listener: () => void): () => void {
  const subscription = Dimensions.addEventListener('change', listener);
  return () => subscription.remove();
}
