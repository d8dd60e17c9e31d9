import { nowMonotonic } from '@/lib/monotonic-clock';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import { isBareAddress, isSafeAddress } from './server-address';
import { createWarmUps } from './warm-ups';
import { normalizeWsUrl } from './ws-url';

const TIMEOUT_MS = 2000;

interface NetworkPrewarmPorts {
  fetch: typeof fetch;
  nowMonotonic(): number;
}

export type CallNetworkPrewarmer = ReturnType<typeof createNetworkPrewarmer>;

/** Contacts a media server before a call, so that its IP address and TLS session are cached. */
export function createNetworkPrewarmer({ fetch, nowMonotonic }: NetworkPrewarmPorts) {
  const warmUps = createWarmUps(nowMonotonic);

  async function ask(address: string, stop: AbortController): Promise<void> {
    const timer = setTimeout(() => stop.abort(), TIMEOUT_MS);
    try {
      const { signal } = stop;
      // Any answer will do, even one that a browser hides. No cookies are sent: the server may
      // belong to the person who calls, and could recognise all identities of this phone by a
      // cookie.
      await fetch(address, { method: 'HEAD', mode: 'no-cors', credentials: 'omit', signal });
    } finally {
      clearTimeout(timer);
    }
  }

  return {
    invalidate: warmUps.invalidate,

    /**
     * Connects to a media server in advance, with a small request. Never fails, because calls also
     * work without that.
     */
    async warm(wsUrl: string, meetingId = ''): Promise<void> {
      try {
        const address = httpAddressOf(wsUrl);
        await warmUps.run(
          address,
          (stop) => measureCallStep(meetingId, 'livekit_network_prewarm', () => ask(address, stop)),
          warn('network warmup skipped'),
        );
      } catch (error) {
        warn('endpoint rejected')(error);
      }
    },
  };
}

function httpAddressOf(wsUrl: string): string {
  const url = new URL(normalizeWsUrl(wsUrl));
  if (!isSafeAddress(url, 'wss') || !isBareAddress(url)) {
    throw new Error('invalid prewarm endpoint');
  }
  url.protocol = url.protocol === 'wss:' ? 'https:' : 'http:';
  return url.href;
}

const warn = (what: string) => (error: unknown) =>
  console.warn(`[call-prewarm] ${what}`, error instanceof Error ? error.name : typeof error);

export const callNetworkPrewarmer = createNetworkPrewarmer({
  fetch: (...request) => fetch(...request),
  nowMonotonic,
});
