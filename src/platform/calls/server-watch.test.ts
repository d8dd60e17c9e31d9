import { Room } from 'livekit-client';
import { afterEach, expect, test, vi } from 'vitest';
import { pause } from '@/lib/wait';
import { spareSockets } from './server-watch.web';

const CONNECT = 'connect';
const BACK = { status: 404 };

afterEach(() => {
  vi.unstubAllGlobals();
});

/** Opens a room in Firefox. The server takes the first socket, and then `answer` to a request. */
async function setUp(answer: () => Promise<{ status: number }>) {
  const openSocket = vi.fn(async () => {});
  const ask = vi.fn(answer);
  const room = new Room();
  const client = { connect: openSocket, isDisconnected: false };
  Object.assign(room.engine, { client });
  vi.stubGlobal('navigator', { userAgent: 'Firefox/140.0' });
  vi.stubGlobal('fetch', ask);
  spareSockets(room);
  const enter = () => room.engine.client[CONNECT]('wss://rooms.example');
  await enter();
  await pause(0);
  openSocket.mockRejectedValue(new Error('no server'));
  /** Tries to return to the room so many times, and tells how many sockets that took. */
  const countSockets = async (attempts: number) => {
    const before = openSocket.mock.calls.length;
    for (let i = 0; i < attempts; i += 1) await enter().catch(() => {});
    return openSocket.mock.calls.length - before;
  };
  return { client, ask, openSocket, countSockets };
}

test('while a server is away, Firefox asks it and opens hardly any socket that would fail', async () => {
  const { client, ask, countSockets } = await setUp(async () => BACK);
  ask.mockRejectedValue(new Error('refused'));
  expect(await countSockets(15)).toBe(1);
  ask.mockResolvedValue({ status: 502 });
  expect(await countSockets(15)).toBe(1);

  ask.mockResolvedValue(BACK);
  expect(await countSockets(3)).toBe(3);
  // The user hangs up while the server is being asked.
  client.isDisconnected = true;
  expect(await countSockets(1)).toBe(0);
});

test.each([
  ['refuses plain requests', () => Promise.reject(new Error('refused'))],
  ['fails to answer them', async () => ({ status: 500 })],
  ['never answers them', () => new Promise<never>(() => {})],
])('a server that %s is tried with a socket each time', async (_, answer) => {
  const { countSockets } = await setUp(answer);
  expect(await countSockets(5)).toBe(5);
});

test('so is one that begins to refuse them, once a socket has reached it', async () => {
  const { ask, openSocket, countSockets } = await setUp(async () => BACK);
  ask.mockRejectedValue(new Error('refused'));
  // The server has started anew and doesn't know the old connection.
  openSocket.mockRejectedValueOnce({ reasonName: 'LeaveRequest' });
  expect(await countSockets(5)).toBe(5);
});
