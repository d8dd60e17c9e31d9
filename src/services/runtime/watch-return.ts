import { appState } from '@/platform/app-state';
import { watchNetwork } from '@/platform/network';

/**
 * "network": online again, or in another kind of network, such as mobile data instead of WiFi.
 * "foreground": the user is back in the app.
 */
export type Returned = 'network' | 'foreground';

/** Calls back when the network or the user returns, so that failed requests can be repeated. */
export function watchReturn(
  callback: (returned: Returned) => void,
  phone = { watchNetwork, appState },
): () => void {
  let before: string | undefined;
  const endNetwork = phone.watchNetwork(({ type, isConnected, isInternetReachable }) => {
    const network = isConnected === true && isInternetReachable !== false ? type : '';
    // A phone that leaves a WiFi may change to mobile data without being offline in between.
    if (network && before !== undefined && network !== before) callback('network');
    before = network;
  });
  const endAppState = phone.appState.subscribe((state) => {
    if (state === 'active') callback('foreground');
  });
  return () => {
    endNetwork();
    endAppState();
  };
}
