import { wait } from '@/lib/wait';

/**
 * How long the network must stay the same before the app prepares the connection to the media
 * server. A phone often switches several times in a row.
 */
const DELAY_MS = 300;

interface PrewarmPorts {
  loadConnection(): Promise<{ prewarmSfu(): unknown; invalidateCallPrewarm(): void }>;
  loadNetwork(): Promise<Pick<typeof import('./call-network'), 'observeCallNetwork'>>;
}

/**
 * Prepares the connection to a media server while a conversation is open, so that calls start
 * faster.
 */
export function createChatCallPrewarm({ loadConnection, loadNetwork }: PrewarmPorts) {
  /**
   * The network that was reported last. Remembered between conversations, because the phone may
   * change its network while none is open.
   */
  let lastNetwork: string | undefined;

  async function prewarm(network: string, isConnected: boolean, signal: AbortSignal) {
    const connection = await loadConnection().catch(warn('chat warmup unavailable'));
    if (!connection || signal.aborted) return;
    if (lastNetwork !== undefined && lastNetwork !== network) connection.invalidateCallPrewarm();
    lastNetwork = network;
    if (!isConnected) return;
    await wait(DELAY_MS, signal);
    if (!signal.aborted) connection.prewarmSfu();
  }

  /**
   * Prepares the connection now and after each change of the network, until the returned function
   * is called.
   */
  function startChatCallPrewarm(): () => void {
    const start = new AbortController();
    let latest = new AbortController();
    start.signal.addEventListener('abort', () => latest.abort());

    const onReport = (network: string, isConnected: boolean) => {
      latest.abort();
      if (start.signal.aborted) return;
      latest = new AbortController();
      void prewarm(network, isConnected, latest.signal);
    };
    void loadNetwork().then(
      ({ observeCallNetwork }) => {
        if (start.signal.aborted) return;
        start.signal.addEventListener('abort', observeCallNetwork(onReport));
      },
      (error) => {
        warn('network observer unavailable')(error);
        onReport(lastNetwork ?? 'unknown', true);
      },
    );
    return () => start.abort();
  }

  return { startChatCallPrewarm };
}

const warn = (what: string) => (error: unknown) =>
  console.warn(`[call-prewarm] ${what}`, error instanceof Error ? error.name : typeof error);

export const { startChatCallPrewarm } = createChatCallPrewarm({
  loadConnection: () => import('@/services/sfu/sfu-connection'),
  loadNetwork: () => import('./call-network'),
});
