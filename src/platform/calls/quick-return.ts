import type { Room } from 'livekit-client';
import { adaptEngines } from './room-engines';

/** The package for calls has this function to find out whether a lost connection works again. */
const WAIT = 'waitForPCReconnected';

/**
 * Lets people hear each other as soon as their room has a new connection. The package for calls
 * always waits for two more seconds. They make sense only while it repairs the old connection, which
 * may seem to work at first.
 */
export function returnQuickly(room: Room): void {
  adaptEngines(room, (engine) => {
    engine.on('signalRestarted', () => {
      engine[WAIT] = () => engine.waitForPCInitialConnection();
    });
    engine.on('resuming', () => {
      delete engine[WAIT];
    });
  });
}
