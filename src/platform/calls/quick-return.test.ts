import { Room, setLogLevel } from 'livekit-client';
import { expect, test, vi } from 'vitest';
import { returnQuickly } from './quick-return';

const [CONNECT_ANEW, REPAIR] = ['restartConnection', 'resumeConnection'] as const;

test('a room is back as soon as it has a new connection, and trusts a repaired one later', async () => {
  vi.useFakeTimers();
  setLogLevel('error');
  const room = new Room();
  const { engine } = room;
  engine.removeAllListeners();
  returnQuickly(room);
  // The server and the connection answer at once.
  const done = async () => ({});
  Object.assign(engine, {
    ...{ url: 'wss://rooms.example', token: 'ticket', signalOpts: {} },
    ...{ join: done, cleanupClient: done, cleanupPeerConnections: done },
    client: { isDisconnected: true, currentState: 1, setReconnected() {}, reconnect: done },
    pcManager: {
      ...{ ensurePCTransportConnection: done, triggerIceRestart: done },
      updateConfiguration() {},
    },
  });
  const isBack = vi.fn();
  engine.on('restarted', isBack).on('resumed', isBack);

  engine[CONNECT_ANEW](new AbortController().signal);
  await vi.advanceTimersByTimeAsync(100);
  expect(isBack).toHaveBeenCalledOnce();

  engine[REPAIR]();
  await vi.advanceTimersByTimeAsync(1000);
  expect(isBack).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(1000);
  expect(isBack).toHaveBeenCalledTimes(2);
});
