import type * as LiveKit from 'livekit-client';
import type { SfuRoom, SfuTransport } from './sfu-media.types';

/**
 * The object that holds a room's connections. Rooms without sound, which only tests use, have none.
 */
const engineOf = (room: SfuRoom) => (room as Partial<LiveKit.Room>).engine;

/**
 * Returns a room's connections for sending and for receiving. Current servers use the first one for
 * both, so `subscriber` is `null`.
 */
export function sfuTransports(room: SfuRoom) {
  const manager = engineOf(room)?.pcManager;
  return {
    publisher: transportOf(manager?.publisher),
    subscriber: transportOf(manager?.subscriber),
  };
}

/**
 * Calls `listener` when the room has created its connections. Returns the function that stops this.
 */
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
    // The media library has no public access to the peer connection.
    peerConnection: Reflect.get(transport, '_pc') ?? null,
    getStats: async () => (await transport.getStats()) ?? new Map(),
  };
}
