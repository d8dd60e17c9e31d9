import type { Did } from '@/lib/did';
import { createNativeWakuTransport, newNodeKey } from '@/platform/waku';
import { publishTopic, subscribeTopic } from './topics';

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
    subscribe: (handler: (payload: Uint8Array) => void) =>
      transport.subscribe(topics.subscribe, handler),
    send: (payload: Uint8Array) => transport.publish(topics.publish, payload, { ephemeral: true }),
    disconnect: () => transport.disconnect(),
  };
}
