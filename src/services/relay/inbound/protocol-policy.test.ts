import { expect, test } from 'vitest';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  isHopeless,
  isTerminal,
  JOURNAL_TERMINAL_MS,
  type PendingReason,
  rehandshakeNow,
  retryDue,
  type SessionState,
  shouldJournal,
  targetAction,
  wantsPlaceholder,
} from './protocol-policy';

test.each<[SessionState, boolean, boolean, string]>([
  ['unavailable', false, true, 'abort'],
  ['have', true, false, 'reuse'],
  ['none', true, false, 'skip'],
  ['none', true, true, 'initiate'],
  ['none', false, false, 'initiate'],
])('session %s, receipt %s, may handshake %s: %s', (session, isReceipt, mayHandshake, action) => {
  expect(targetAction(session, isReceipt, mayHandshake)).toBe(action);
});

test.each<[SessionState, boolean, number, boolean]>([
  ['unavailable', true, 2, false],
  ['none', false, 1, true],
  ['have', true, 1, true],
  ['have', false, 1, false],
  ['have', false, 2, true],
])('session %s, sorts first %s, round %i: new handshake %s', (session, first, round, now) => {
  expect(rehandshakeNow(session, first, round)).toBe(now);
});

test.each<[PendingReason, number, number | null, number]>([
  ['crypto', 1, 0, 15_000],
  ['no-session', 3, 0, 60_000],
  ['opk-gone', 9, 0, 600_000],
  ['crypto', 0, 0, 0],
  ['crypto', 3, null, 0],
  ['storage', 3, 0, 0],
  ['hopeless', 0, null, Infinity],
])('%s, tried %i times, last at %s: again after %i ms', (reason, tries, lastTry, wait) => {
  const held = { reason, tries, lastTry };
  expect(retryDue(held, wait)).toBe(Number.isFinite(wait));
  expect(retryDue(held, wait - 1)).toBe(wait === 0);
});

test.each<[PendingReason, number, number, boolean]>([
  ['crypto', 5, 0, true],
  ['storage', 5, 9, false],
  ['opk-gone', 6, 2, false],
  ['opk-gone', 6, 3, true],
  ['crypto', 6, 9, false],
])('%s at number %i after 5, tried %i times: hopeless %s', (reason, seq, tries, hopeless) => {
  expect(isHopeless({ seq, tries }, reason, 5)).toBe(hopeless);
});

test('only what was never opened, or came from somebody blocked, is given up by age', () => {
  const held = { isOpened: false, blockedSince: null, firstSeen: 1, reason: null };
  expect(isTerminal(held, JOURNAL_TERMINAL_MS)).toBe(false);
  expect(isTerminal(held, JOURNAL_TERMINAL_MS + 1)).toBe(true);
  expect(isTerminal({ ...held, isOpened: true }, Infinity)).toBe(false);
  expect(isTerminal({ ...held, isOpened: true, blockedSince: 0 }, Infinity)).toBe(true);
});

test('the journal takes what this device can open and has to merge', () => {
  const message = { isOwnEcho: false, hasMyWrap: true, isReceipt: false, bypassDelivered: false };
  expect(shouldJournal(message)).toBe(true);
  for (const change of [
    { isOwnEcho: true },
    { hasMyWrap: false },
    { isReceipt: true },
    { bypassDelivered: true },
  ]) {
    expect(shouldJournal({ ...message, ...change })).toBe(false);
  }
});

test('a message that does not open gets a line where people would miss it', () => {
  const { HELLO, MESSAGE, SYSTEM, IMAGE, UNSPECIFIED, ...others } = MSG_TYPE;
  const silent = [others.READ, others.GROUP_READ, others.EDIT, others.ACCOUNT_SYNC, 18];
  for (const type of [HELLO, MESSAGE, SYSTEM, IMAGE, UNSPECIFIED]) {
    expect(wantsPlaceholder(type)).toBe(true);
  }
  for (const type of silent) expect(wantsPlaceholder(type)).toBe(false);
});
