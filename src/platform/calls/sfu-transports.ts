import type * as LiveKit from 'livekit-client';
import type { SfuRoom, SfuTransport } from './sfu-media.types';

/** Rooms of the package have them, silent ones don't. */
const engineOf = (room: SfuRoom) => (room as Partial<LiveKit.Room>).engine;

/** With a server of today there is no subscriber: one connection carries both directions. */
export function sfuTransports(room: SfuRoom) {
  const manager = engineOf(room)?.pcManager;
  return {
    publisher: transportOf(manager?.publisher),
    subscriber: transportOf(manager?.subscriber),
  };
}

/** Gives the function that ends it. */
export function onSfuTransports(room: SfuRoom, listener: () => void): () => void {
  const engine = engineOf(room);
  engine?.on('transportsCreated', listener);
  return () => void engine?.off('transportsCreated', listener);
}

function transportOf(
  transport: NonNullable<LiveKit.Room['engine']['pcManager']>['subscriber'],
): SfuTransport | null {
  if (!transport) return null;
  return {
    states: () => ({
      connection: transport.getConnectionState(),
      ice: transport.getICEConnectionState(),
      signaling: transport.getSignallingState(),
    }),
    // The package has no public way to it.
    peerConnection: Reflect.get(transport, '_pc') ?? null,
    getStats: async () => (await transport.getStats()) ?? new Map(),
  };
}
