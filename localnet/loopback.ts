import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface Listening {
  readonly port: number;
  stop(): Promise<void>;
}

/**
 * Serves this machine alone, on both of its loopback addresses: browsers may try either for
 * `localhost`. Without a port it finds a free one; a taken one fails with the code `EADDRINUSE`.
 */
export async function listenOnLoopback(listener: RequestListener, port = 0): Promise<Listening> {
  const first = await listen(listener, '127.0.0.1', port);
  const found = (first.address() as AddressInfo).port;
  try {
    const servers = [first, await listen(listener, '::1', found)];
    return { port: found, stop: async () => void (await Promise.all(servers.map(close))) };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'EADDRNOTAVAIL' || code === 'EAFNOSUPPORT') {
      return { port: found, stop: () => close(first) };
    }
    await close(first);
    if (port === 0 && code === 'EADDRINUSE') return listenOnLoopback(listener);
    throw error;
  }
}

const listen = (listener: RequestListener, host: string, port: number) =>
  new Promise<Server>((resolve, reject) => {
    const server = createServer(listener).once('error', reject);
    // On a busy machine an idle connection would be closed under a request that has just set out.
    server.keepAliveTimeout = 0;
    server.listen(port, host, () => resolve(server));
  });

const close = (server: Server) =>
  new Promise<void>((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });

/** The preferred port, or the first free one after it. */
export async function findPort(preferred: number): Promise<number> {
  try {
    const { port, stop } = await listenOnLoopback(() => {}, preferred);
    await stop();
    return port;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return findPort(preferred + 1);
  }
}
