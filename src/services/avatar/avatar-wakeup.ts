import { appState } from '@/platform/app-state';
import { watchNetwork } from '@/platform/network';

/** Calls back whenever pictures that couldn't be fetched are worth another try. */
export function watchAvatarCacheWakeup(
  callback: () => void,
  phone = { watchNetwork, appState },
): () => void {
  let wasOnline: boolean | undefined;
  const endNetwork = phone.watchNetwork(({ isConnected, isInternetReachable }) => {
    const isOnline = isConnected === true && isInternetReachable !== false;
    if (isOnline && wasOnline === false) callback();
    wasOnline = isOnline;
  });
  const endAppState = phone.appState.subscribe((state) => {
    if (state === 'active') callback();
  });
  return () => {
    endNetwork();
    endAppState();
  };
}
