import { router } from 'expo-router';

/**
 * Goes to the previous screen. If the screen was opened directly by its address, goes to the home
 * screen.
 */
export function goBack(): void {
  if (router.canGoBack()) router.back();
  else router.replace('/');
}
