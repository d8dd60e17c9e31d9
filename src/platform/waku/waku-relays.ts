import { logFailure, messageOf } from '@/lib/errors';
import { peerTag, type WakuLog } from './waku-log';
import { checkErr, type WakuNativeModule } from './waku-native';

const DIAL_MS = 12_000;

/** This device's node, and a signal that `disconnect` aborts so that the node's work ends. */
export interface WakuLink {
  node: WakuNativeModule;
  signal: AbortSignal;
}

interface WakuRelaysPorts extends Pick<WakuLog, 'logCall'> {
  /** Relays that are reported here aren't preferred for a while. */
  relaySelector: { reportFailure(peerId: string): void };
}

/** The relays of one connection. All are connected at once, and the first one to answer is used. */
export function createWakuRelays(
  { node, signal }: WakuLink,
  { relaySelector, logCall }: WakuRelaysPorts,
) {
  const answered: string[] = [];
  const failures: string[] = [];
  /** The addresses of relays that didn't answer and aren't being connected now. */
  const silent = new Set<string>();
  /** All addresses. A relay can have several. */
  let known: readonly string[] = [];
  let isConnected = false;
  let current = '';

  async function dial(address: string, preferred: string): Promise<void> {
    const peer = peerOf(address);
    silent.delete(address);
    try {
      checkErr(await node.connect(address, DIAL_MS));
    } catch (error) {
      if (signal.aborted) throw error;
      silent.add(address);
      failures.push(`${address}: ${messageOf(error)}`);
      logFailure('[waku-native] dial 失败(继续试其它):', { address })(error);
      // The relay hasn't failed while it may still answer at another of its addresses.
      const own = known.filter((other) => peerOf(other) === peer);
      if (own.every((other) => silent.has(other))) relaySelector.reportFailure(peer);
      throw error;
    }
    if (signal.aborted) return;
    if (!isConnected || (peer && peer === preferred)) current = peer;
    isConnected = true;
    if (peer && !answered.includes(peer)) answered.push(peer);
  }

  return {
    /** The peer id of the relay in use. Empty if there is none. */
    get current(): string {
      return current;
    },
    /** The peer id of another relay that has answered. If there is none, of the one in use. */
    get other(): string {
      return answered.find((peer) => peer !== current) ?? current;
    },
    failures,

    /**
     * Resolves to whether a relay has answered. If the preferred relay answers later, it replaces
     * the first one.
     */
    async dialAll(addresses: readonly string[], preferred: string): Promise<boolean> {
      known = addresses;
      await Promise.any(addresses.map((address) => dial(address, preferred))).catch(() => {});
      return isConnected;
    },

    /**
     * Switches to the next relay, unless the failed one isn't in use any more. Returns whether the
     * relay has changed.
     */
    leave(failed: string, why: string): boolean {
      if (!failed || failed !== current) return false;
      relaySelector.reportFailure(failed);
      // Tries the relays again that haven't answered so far. The app needs them if the relay to
      // which it switches now fails, too.
      for (const address of [...silent]) void dial(address, '').catch(() => {});
      const next = answered[(answered.indexOf(failed) + 1) % answered.length];
      if (!next || next === failed) return false;

      current = next;
      logCall('waku relay failover', { from: peerTag(failed), to: peerTag(next), why });
      console.warn(`[waku-native] relay 切换 ${failed} → ${next} (${why})`);
      return true;
    },
  };
}

const peerOf = (address: string): string => address.split('/p2p/').slice(1).at(-1) ?? '';
