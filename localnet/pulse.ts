import type { WebSocket } from 'ws';

const EVERY_MS = 10_000;

/** Cuts off whoever has lost the network: the system would take many minutes to notice. */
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
