import { expect, test, vi } from 'vitest';
import type { ConferenceSession } from './conference-session';
import { createConferenceSessions } from './conference-sessions';

const REQUEST = { meetingId: 'first', apiUrl: 'https://sfu/sfu/v1', peerId: '' };

function setUp() {
  const closed: (() => void)[] = [];
  const createConferenceSession = vi.fn(async (_request: object, onClosed: () => void) => {
    closed.push(onClosed);
    return { dispose: vi.fn(async () => {}) } as unknown as ConferenceSession;
  });
  const loadSession = async () => ({ createConferenceSession });
  const closeLast = () => closed.at(-1)?.();
  return { createConferenceSession, closeLast, ...createConferenceSessions({ loadSession }) };
}

test('a meeting is open once, until it closes here or there', async () => {
  const sessions = setUp();
  const open = () => sessions.openConferenceSession(REQUEST);
  const [first, same] = await Promise.all([open(), open()]);
  expect(same).toBe(first);

  sessions.closeLast();
  const second = await open();
  expect(second).not.toBe(first);
  await sessions.closeConferenceSession(REQUEST, first);
  expect(second.dispose).not.toHaveBeenCalled();
  await sessions.closeAllConferenceSessions();
  expect(second.dispose).toHaveBeenCalledOnce();
  expect(await open()).not.toBe(second);
});

test('closing a meeting while it opens leaves the next one alone', async () => {
  const sessions = setUp();
  const first = sessions.openConferenceSession(REQUEST);
  const closing = sessions.closeConferenceSession(REQUEST);
  const second = sessions.openConferenceSession(REQUEST);
  await closing;
  expect((await first).dispose).toHaveBeenCalledOnce();
  expect(await sessions.openConferenceSession(REQUEST)).toBe(await second);
});

test('a server that never answers holds up no other with the same meeting', async () => {
  const sessions = setUp();
  sessions.createConferenceSession.mockReturnValueOnce(new Promise(() => {}));
  const other = { ...REQUEST, apiUrl: 'https://false/sfu/v1' };
  const stuck = sessions.openConferenceSession(other);
  const open = sessions.openConferenceSession(REQUEST);
  expect(open).not.toBe(stuck);
  await open;
  void sessions.closeConferenceSession(other);
  expect(sessions.openConferenceSession(REQUEST)).toBe(open);
});

test('a meeting that failed to open is tried again', async () => {
  const sessions = setUp();
  sessions.createConferenceSession.mockRejectedValueOnce(new Error('offline'));
  const failing = sessions.openConferenceSession(REQUEST);
  await Promise.all([
    expect(failing).rejects.toThrow('offline'),
    sessions.closeConferenceSession({ ...REQUEST, meetingId: 'other' }),
  ]);
  expect(await sessions.openConferenceSession(REQUEST)).toBeDefined();
});
