import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';

/** Handles the connections that become WebSockets. */
export type UpgradeListener = (request: IncomingMessage, stream: Duplex, head: Buffer) => void;

export interface Listening {
  readonly port: number;
  stop(): Promise<void>;
}

/**
 * Serves this machine alone, on both of its loopback addresses, because browsers may try either for
 * `localhost`. Without a port it finds a free one. A port in use fails with the code `EADDRINUSE`.
 */
export async function listenOnLoopback(
  listener: RequestListener,
  port = 0,
  onUpgrade?: UpgradeListener,
): Promise<Listening> {
  const upgraded = new Set<Duplex>();
  const listen = (host: string, port: number) => open(listener, host, port).then(takeUpgrades);
  const first = await listen('127.0.0.1', port);
  const found = (first.address() as AddressInfo).port;
  try {
    const servers = [first, await listen('::1', found)];
    return { port: found, stop: () => stop(...servers) };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'EADDRNOTAVAIL' || code === 'EAFNOSUPPORT') {
      return { port: found, stop: () => stop(first) };
    }
    await close(first);
    if (port === 0 && code === 'EADDRINUSE') return listenOnLoopback(listener, 0, onUpgrade);
    throw error;
  }

  function takeUpgrades(server: Server): Server {
    if (!onUpgrade) return server;
    return server.on('upgrade', (request, stream, head) => {
      upgraded.add(stream.on('error', () => {}).once('close', () => upgraded.delete(stream)));
      onUpgrade(request, stream, head);
    });
  }

  /**
   * Stops servers without waiting for their connections to end. Node would wait for those that
   * became WebSockets, so they are closed here.
   */
  async function stop(...servers: Server[]): Promise<void> {
    const closed = servers.map(close);
    for (const stream of upgraded) stream.destroy();
    await Promise.all(closed);
  }
}

export function refuseUpgrade(stream: Duplex, status: string): void {
  stream.end(`HTTP/1.1 ${status}\r\nContent-Length: 0\r\n\r\n`);
}

const open = (listener: RequestListener, host: string, port: number) =>
  new Promise<Server>((resolve, reject) => {
    const server = createServer(listener).once('error', reject);
    // No timeout for idle connections: on a busy machine, one could be closed just as a request
    // sets out on it.
    server.keepAliveTimeout = 0;
    server.listen(port, host, () => resolve(server));
  });

const close = (server: Server) =>
  new Promise<void>((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });

/** Returns the preferred port, or the first free one after it. */
export async function findPort(preferred: number): Promise<number> {
  try {
    const { port, stop } = await listenOnLoopback(() => {}, preferred);
    await stop();
    return port;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // Windows gives EACCES for ports that it reserves.
    if (code !== 'EADDRINUSE' && code !== 'EACCES') throw error;
    return findPort(preferred + 1);
  }
}
