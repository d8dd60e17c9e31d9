import type { Did } from '@/lib/did';
import { pause } from '@/lib/wait';
import { createNativeWakuTransport, newNodeKey } from '@/platform/waku';
import { publishTopic, subscribeTopic } from './topics';

/** So long a subscription may take before something is wrong with it. */
const SUBSCRIBED_MS = 5000;

/** Goes the whole way to a relay and back, beside the account and without touching it. */
export function createWakuDiagnostics(did: Did) {
  const transport = createNativeWakuTransport(newNodeKey);
  const topics = { subscribe: subscribeTopic(did), publish: publishTopic(did) };
  return {
    topics,
    get state() {
      return transport.state;
    },
    connect: () => transport.connect(),
    /**
     * Throws without a connection. `delivering` resolves when a relay sends what comes in, or after a
     * while: what is published before would be missed.
     */
    subscribe(handler: (payload: Uint8Array) => void): { delivering: Promise<void> } {
      const confirmed = new Promise<void>((resolve) => transport.onRealtimeRecovered(resolve));
      transport.subscribe(topics.subscribe, handler);
      return { delivering: Promise.race([confirmed, pause(SUBSCRIBED_MS)]) };
    },
    send: (payload: Uint8Array) => transport.publish(topics.publish, payload, { ephemeral: true }),
    disconnect: () => transport.disconnect(),
  };
}
