import { webSockets } from '@libp2p/websockets';
import type { Multiaddr } from '@multiformats/multiaddr';
import { multiaddrToUri } from '@multiformats/multiaddr-to-uri';

/**
 * The method with which the peer-to-peer library's transport opens a socket. It is missing from the
 * library's types.
 */
interface SocketOpener {
  _connect(address: Multiaddr, options: { signal?: AbortSignal }): Promise<WebSocket>;
}

/**
 * The WebSocket transport of the peer-to-peer library, changed to close a socket that is given up
 * while it connects. Browsers connect to an address only once at a time, so later attempts would
 * wait for minutes.
 */
export const relaySockets: ReturnType<typeof webSockets> = (components) => {
  const opener: SocketOpener = {
    _connect: (address, { signal }) => openSocket(multiaddrToUri(address), signal),
  };
  return Object.assign(webSockets()(components), opener);
};

function openSocket(address: string, signal: AbortSignal | undefined): Promise<WebSocket> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const socket = new WebSocket(address);
    socket.binaryType = 'arraybuffer';
    const giveUp = () => {
      socket.close();
      reject(signal?.reason);
    };
    signal?.addEventListener('abort', giveUp);
    const settled = () => signal?.removeEventListener('abort', giveUp);
    socket.addEventListener('open', () => {
      settled();
      resolve(socket);
    });
    socket.addEventListener('error', (event) => {
      settled();
      reject(event);
    });
  });
}
