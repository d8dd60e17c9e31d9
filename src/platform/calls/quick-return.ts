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
      engine[WAIT] = () => engine.waitForPCInitialConnection(undefined, untilClosed(engine.client));
    });
    engine.on('resuming', () => {
      delete engine[WAIT];
    });
  });
}

/**
 * Aborts when the server is gone again. Otherwise the package would wait 15 seconds for a connection
 * to it, even if the server is back after one.
 */
function untilClosed(client: Room['engine']['client']): AbortController {
  const gone = new AbortController();
  const { onClose } = client;
  client.onClose = (reason) => {
    gone.abort();
    onClose?.(reason);
  };
  return gone;
}
