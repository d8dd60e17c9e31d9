import { router } from 'expo-router';

/** To the home tabs, with nothing to go back to. They show the notice, which is already translated. */
export const goHome = (notice?: string): void => goRoot('/', notice);

export const goWelcome = (notice?: string): void => goRoot('/welcome', notice);

function goRoot(pathname: '/' | '/welcome', notice?: string): void {
  if (router.canDismiss()) router.dismissAll();
  router.replace({ pathname, params: notice ? { notice } : {} });
}
