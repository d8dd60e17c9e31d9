import type { Did } from '@/lib/did';
import { pause } from '@/lib/wait';
import { createNativeWakuTransport, newNodeKey } from '@/platform/waku';
import { publishTopic, subscribeTopic } from './topics';

/** How long `delivering` waits at most for the relay to confirm the subscription. */
const SUBSCRIBED_MS = 5000;

/**
 * Tests the connection to a relay in both directions, without using the account's own connection.
 */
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
     * Passes the test messages sent by `send` to `handler` when they come back. Call `send` after
     * `delivering` has resolved, because the relay doesn't deliver earlier ones. Throws without a
     * connection.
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
