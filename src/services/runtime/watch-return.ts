import { appState } from '@/platform/app-state';
import { watchNetwork } from '@/platform/network';

/** What has come back: the phone's network, or its user. */
export type Returned = 'network' | 'foreground';

/** Calls back whenever what failed for want of a connection is worth another try. */
export function watchReturn(
  callback: (returned: Returned) => void,
  phone = { watchNetwork, appState },
): () => void {
  let wasOnline: boolean | undefined;
  const endNetwork = phone.watchNetwork(({ isConnected, isInternetReachable }) => {
    const isOnline = isConnected === true && isInternetReachable !== false;
    if (isOnline && wasOnline === false) callback('network');
    wasOnline = isOnline;
  });
  const endAppState = phone.appState.subscribe((state) => {
    if (state === 'active') callback('foreground');
  });
  return () => {
    endNetwork();
    endAppState();
  };
}
