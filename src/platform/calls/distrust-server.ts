import type { Room } from 'livekit-client';
import { adaptEngines } from './room-engines';

/**
 * Takes two decisions away from the media server, which a stranger may have chosen:
 *
 * - Whether microphone and camera are on. It could turn on what the user has turned off.
 * - This device's name in the room, which is the one in its ticket. The package for calls looks up
 *   by this name how to encrypt: without one it doesn't encrypt at all, and with that of another
 *   member, the others would take this device for them.
 */
export function distrustServer(room: Room, ticketName: string): void {
  adaptEngines(room, (engine) => void engine.removeAllListeners('remoteMute'));

  let isNamed = false;
  Object.defineProperty(room.localParticipant, 'identity', {
    // The app recognises by an empty name that this device hasn't entered the room.
    get: () => (isNamed ? ticketName : ''),
    set() {
      isNamed = true;
    },
  });
}
