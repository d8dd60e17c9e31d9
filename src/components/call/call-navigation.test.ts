import { expect, test } from 'vitest';
import type { LocalCallEntry, LocalCallView } from '@/services/call/view/local-call-view';
import {
  conferenceInviteNavStep,
  conferenceReturnTarget,
} from './conference/conference-navigation';
import { newConnectingWindow, observeConnectingWindow } from './connecting-window';

const viewOf = (key: string, stage: LocalCallEntry['stage']) =>
  ({ calls: [{ key, stage }], live: null }) as unknown as LocalCallView;

test('an invite opens once, and not over another call', () => {
  const invite = { invite: { meetingId: 'm' }, autoJoin: false };
  const step = (changes: object) =>
    conferenceInviteNavStep({
      ...{ prev: null, invite, pathname: '/', systemOwnsIncoming: false, fresh: true },
      view: viewOf('m', 'ringing'),
      ...changes,
    });
  expect(step({})).toEqual({ open: true, prev: invite });
  expect(step({ prev: invite }).open).toBe(false);
  expect(step({ fresh: false }).open).toBe(false);
  // During another call the invitation doesn't open. It counts as handled, so it doesn't open after
  // that call either.
  expect(step({ view: viewOf('other', 'live') })).toEqual({ open: false, prev: invite });
  // If the other call is over but its screen is still open, the invitation opens when the user
  // leaves that screen.
  expect(step({ pathname: '/call/x' })).toEqual({ open: false, prev: null });
  expect(step({ systemOwnsIncoming: true })).toEqual({ open: false, prev: null });
  expect(step({ systemOwnsIncoming: true, invite: { ...invite, autoJoin: true } }).open).toBe(true);
});

test.each([
  ['/chat/abc', 'previous'],
  ['/', 'chats'],
  ['/pair-confirm', 'chats'],
  ['/call/conference', 'chats'],
])('from %s an invite leads back to: %s', (pathname, target) => {
  expect(conferenceReturnTarget(pathname)).toBe(target);
});

test('whoever starts the app by a call waits for it for twelve seconds at most', () => {
  const seen = { pushPending: false, firstPushAt: 0, onCallRoute: false, graceMs: 12_000 };
  const pushed = { ...seen, pushPending: true, firstPushAt: 900 };
  const start = newConnectingWindow(1000);
  const waiting = observeConnectingWindow(start, pushed, 3000);
  expect(waiting).toMatchObject({ coldStart: true, connectingSince: 900, elapsedMs: 2100 });
  expect(observeConnectingWindow(waiting, seen, 13_000).elapsedMs).toBe(12_100);
  const answered = observeConnectingWindow(waiting, { ...pushed, onCallRoute: true }, 4000);
  expect(observeConnectingWindow(answered, pushed, 5000).coldStart).toBe(false);
  // Twelve seconds after the app's start, a call that a push message announces can't have started
  // it.
  expect(observeConnectingWindow(start, pushed, 13_000).coldStart).toBe(false);
});
