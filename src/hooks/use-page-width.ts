import { useSyncExternalStore } from 'react';
import { Dimensions } from 'react-native';
import { pageWidth } from '@/platform/views/page-width';

/** Width of the app's pages, also after the phone was turned or the window changed. */
export const usePageWidth = (): number => useSyncExternalStore(subscribe, pageWidth);

function subscribe(listener: () => void): () => void {
  const subscription = Dimensions.addEventListener('change', listener);
  return () => subscription.remove();
}
