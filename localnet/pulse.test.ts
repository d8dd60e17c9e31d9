import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { keepPulse } from './pulse';

test('whoever no longer answers is cut off', async () => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  server.on('connection', (socket) => keepPulse(socket, 20));
  await once(server, 'listening');
  const silent = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`, {
    autoPong: false,
  });
  const [code] = await once(silent, 'close');
  server.close();
  // Code 1006 means that the connection ended without a closing frame.
  expect(code).toBe(1006);
});
