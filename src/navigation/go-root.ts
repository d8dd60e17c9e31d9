import { router } from 'expo-router';

/**
 * Goes to the home tabs and removes all other screens. The tabs show the notice, which has to be
 * translated already.
 */
export const goHome = (notice?: string): void => goRoot('/', notice);

export const goWelcome = (notice?: string): void => goRoot('/welcome', notice);

function goRoot(pathname: '/' | '/welcome', notice?: string): void {
  if (router.canDismiss()) router.dismissAll();
  router.replace({ pathname, params: notice ? { notice } : {} });
}
