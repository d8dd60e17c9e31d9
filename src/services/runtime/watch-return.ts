import { createListeners } from '@/lib/listeners';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause, wait } from '@/lib/wait';
import { appState } from '@/platform/app-state';
import { watchNetwork } from '@/platform/network';
import { isNetworkThere } from '@/services/http/named-servers';

/**
 * "network": online again, or in another kind of network, such as mobile data instead of WiFi.
 * "foreground": the user is back in the app.
 */
export type Returned = 'network' | 'foreground';

/**
 * How often the network is looked for, after it has been away for a minute. Later the pauses grow
 * with the time, because perhaps all servers are down.
 */
const LOOK_MS = 2000;
const LONGEST_LOOK_MS = 30_000;

const found = createListeners<['network']>('[network] return not handled:');
const looks = createSharedRuns<void>();
let pauses = 0;
let isAway = false;

/**
 * Whether no server answered when the app last looked for the network. It looks only while failed
 * requests wait, so the answer may be outdated.
 */
export const isNetworkAway = (): boolean => isAway;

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
  const endFound = found.add(callback);
  return () => {
    endNetwork();
    endAppState();
    endFound();
  };
}

/**
 * Waits before a failed request is repeated. Ends early when the network or the user returns, or
 * when the signal aborts.
 */
export async function pauseAfterFailure(ms: number, ...signals: AbortSignal[]): Promise<void> {
  const returned = new AbortController();
  const end = watchReturn(() => returned.abort());
  pauses += 1;
  void looks.run('', lookForNetwork);
  await wait(ms, returned.signal, ...signals);
  pauses -= 1;
  end();
}

/**
 * Looks for the network while requests wait for it. The phone doesn't tell when it is back in a
 * train or a lift: it stays connected to a WiFi or an antenna that leads nowhere.
 */
async function lookForNetwork(): Promise<void> {
  const begunAt = nowMonotonic();
  while (pauses > 0) {
    const lookedAt = nowMonotonic();
    const wasAway = isAway;
    isAway = !(await isNetworkThere());
    if (!isAway) return wasAway ? found.tell('network') : undefined;
    const everyMs = Math.min(Math.max((lookedAt - begunAt) / 30, LOOK_MS), LONGEST_LOOK_MS);
    await pause(lookedAt + everyMs - nowMonotonic());
  }
}
