import type { WebSocket } from 'ws';

const EVERY_MS = 10_000;

/**
 * Closes sockets whose other end has lost the network. The system itself would notice that only
 * after many minutes.
 */
export function keepPulse(socket: WebSocket, everyMs = EVERY_MS): void {
  let isAlive = true;
  const pulse = setInterval(() => {
    if (!isAlive) return socket.terminate();
    isAlive = false;
    socket.ping();
  }, everyMs).unref();
  socket
    .on('pong', () => {
      isAlive = true;
    })
    .once('close', () => clearInterval(pulse));
}
