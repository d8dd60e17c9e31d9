import { appState } from '@/platform/app-state';
import { watchNetwork } from '@/platform/network';

/** Calls back whenever what failed for want of a connection is worth another try. */
export function watchReturn(callback: () => void, phone = { watchNetwork, appState }): () => void {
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
