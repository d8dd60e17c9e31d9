import { appState } from '@/platform/app-state';
import { watchNetwork } from '@/platform/network';

/** What has come back: the phone's network, perhaps as another one, or its user. */
export type Returned = 'network' | 'foreground';

/** Calls back whenever what failed for want of a connection is worth another try. */
export function watchReturn(
  callback: (returned: Returned) => void,
  phone = { watchNetwork, appState },
): () => void {
  let before: string | undefined;
  const endNetwork = phone.watchNetwork(({ type, isConnected, isInternetReachable }) => {
    const network = isConnected === true && isInternetReachable !== false ? type : '';
    // Whoever leaves their WiFi needn't be offline in between.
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
