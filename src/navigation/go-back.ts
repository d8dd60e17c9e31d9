import { router } from 'expo-router';

/** To the screen before, or home from one that was opened by its address. */
export function goBack(): void {
  if (router.canGoBack()) router.back();
  else router.replace('/');
}
