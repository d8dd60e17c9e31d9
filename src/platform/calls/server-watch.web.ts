import type { Room } from 'livekit-client';
import { CodedError } from '@/lib/errors';
import { adaptEngines } from './room-engines';
import type * as Phones from './server-watch';

/** The package for calls has this function to open a room's socket. */
const CONNECT = 'connect';

/**
 * One attempt in so many opens a socket without asking first, because something between this device
 * and the server may refuse plain requests since the last answer.
 */
const UNASKED = 15;

/** A server that hasn't answered after this time is tried with a socket. */
const ANSWER_MS = 1000;

/**
 * Firefox opens sockets to a server later and later the more of them have failed, soon by many
 * seconds, and then calls stay silent though their server is back. It never delays plain requests.
 * So a server that is away is asked with those, and no socket fails.
 *
 * A server that refuses plain requests would always seem to be away. So only those count that have
 * answered one while a socket was open.
 */
export const watchServer: typeof Phones.watchServer = (address) => {
  let answers = false;
  let attempts = 0;
  return {
    async isAway() {
      attempts += 1;
      const asks = answers && attempts % UNASKED !== 1;
      return asks && (await ask(address)) === 'away';
    },
    noteReached() {
      attempts = 0;
      answers = false;
      if (!/Firefox/.test(navigator.userAgent)) return;
      ask(address).then((answer) => {
        answers = answer === 'present';
      });
    },
  };
};

async function ask(address: string): Promise<'present' | 'away' | 'silent'> {
  const signal = AbortSignal.timeout(ANSWER_MS);
  // Without cookies, by which the server could recognise all identities of this device.
  const request = { credentials: 'omit', cache: 'no-store', signal } as const;
  return fetch(address.replace(/^ws/, 'http'), request).then(
    ({ status }) => (status < 500 ? 'present' : 'away'),
    () => (signal.aborted ? 'silent' : 'away'),
  );
}

/** Opens a room's socket only if its server isn't known to be away. */
export function spareSockets(room: Room): void {
  adaptEngines(room, ({ client }) => {
    const connect = client[CONNECT].bind(client);
    let server: Phones.ServerWatch | undefined;
    client[CONNECT] = async (url: string, ...access: unknown[]) => {
      server ??= watchServer(`${url.replace(/\/$/, '')}/rtc/v1`);
      // The user may hang up while the server is being asked.
      if ((await server.isAway()) || client.isDisconnected) {
        throw new CodedError('ERR_SERVER_AWAY', 'the media server is away');
      }
      const entered: Promise<unknown> = connect(url, ...access);
      entered.then(server.noteReached, ({ reasonName }) => {
        // A server that has started anew refuses to go on with the old connection.
        if (reasonName === 'LeaveRequest') server?.noteReached();
      });
      return entered;
    };
  });
}
