import { Room, setLogLevel } from 'livekit-client';
import { expect, test, vi } from 'vitest';
import { returnQuickly } from './quick-return';

const [CONNECT_ANEW, REPAIR] = ['restartConnection', 'resumeConnection'] as const;

const done = async () => ({});

/** Opens a room whose server answers at once. `connect` plays its media connection. */
function setUp(connect: (gone?: AbortController) => Promise<unknown> = done) {
  vi.useFakeTimers();
  setLogLevel('error');
  const room = new Room();
  const { engine } = room;
  engine.removeAllListeners();
  returnQuickly(room);
  Object.assign(engine, {
    ...{ url: 'wss://rooms.example', token: 'ticket', signalOpts: {} },
    ...{ join: done, cleanupClient: done, cleanupPeerConnections: done },
    client: { isDisconnected: true, currentState: 1, setReconnected() {}, reconnect: done },
    pcManager: {
      ...{ ensurePCTransportConnection: connect, triggerIceRestart: done },
      updateConfiguration() {},
    },
  });
  const isBack = vi.fn();
  engine.on('restarted', isBack).on('resumed', isBack);
  return { engine, isBack };
}

test('a room is back as soon as it has a new connection, and trusts a repaired one later', async () => {
  const { engine, isBack } = setUp();

  engine[CONNECT_ANEW](new AbortController().signal);
  await vi.advanceTimersByTimeAsync(100);
  expect(isBack).toHaveBeenCalledOnce();

  engine[REPAIR]();
  await vi.advanceTimersByTimeAsync(1000);
  expect(isBack).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(1000);
  expect(isBack).toHaveBeenCalledTimes(2);
});

test('a room whose server dies again before it is connected stops waiting for it at once', async () => {
  const { engine, isBack } = setUp(
    (gone) => new Promise((_, fail) => gone?.signal.addEventListener('abort', fail)),
  );
  const hasFailed = vi.fn();

  engine[CONNECT_ANEW](new AbortController().signal).catch(hasFailed);
  await vi.advanceTimersByTimeAsync(100);
  expect(hasFailed).not.toHaveBeenCalled();
  engine.client.onClose?.('the server is gone');
  await vi.advanceTimersByTimeAsync(100);
  expect(hasFailed).toHaveBeenCalledOnce();
  expect(isBack).not.toHaveBeenCalled();
});
