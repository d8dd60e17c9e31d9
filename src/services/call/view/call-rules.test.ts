import { expect, test } from 'vitest';
import { type CallEntryMemo, callEntryStep, mountNavStep } from './call-entry-rules';
import {
  callConnectingMayCover,
  callScreenNavStep,
  shouldOpenConferenceInvite,
  shouldShowCallConnecting,
} from './call-overlay-rules';
import { formatCallDuration } from './call-texts';

test.each([
  [-5, '00:00'],
  [59_999, '00:59'],
  [3_599_999, '59:59'],
  [3_600_000, '1:00:00'],
  [3_723_000, '1:02:03'],
])('%i ms are written as %s', (ms, text) => {
  expect(formatCallDuration(ms)).toBe(text);
});

type Step = Partial<Parameters<typeof callEntryStep>[1]>;

const ON_SYSTEM = { systemOwnsIncoming: true };

test.each<[string, ...[Step, boolean][]]>([
  ['a new call opens its screen', [{ phase: 'calling' }, true]],
  [
    'one that begins on its own screen does not',
    [{ phase: 'calling', pathname: '/call/m' }, false],
  ],
  [
    'one that begins during a meeting waits until the user leaves that, once',
    [{ phase: 'ringing', pathname: '/call/conference' }, false],
    [{ phase: 'ringing', pathname: '/call/conference-invite' }, false],
    [{ phase: 'ringing' }, true],
    [{ phase: 'connecting' }, false],
  ],
  [
    'one that ended meanwhile is forgotten',
    [{ phase: 'ringing', pathname: '/call/conference' }, false],
    [{ phase: 'idle', meetingId: '' }, false],
  ],
  [
    'on the phone’s own call screen it has to be answered first',
    [{ phase: 'ringing', ...ON_SYSTEM }, false],
    [{ phase: 'connecting', ...ON_SYSTEM }, true],
  ],
  [
    'answered there while the app is hidden, it shows when the user comes',
    [{ phase: 'ringing', ...ON_SYSTEM, appVisible: false }, false],
    [{ phase: 'connecting', ...ON_SYSTEM, appVisible: false }, false],
    [{ phase: 'connected', ...ON_SYSTEM, appVisible: false }, false],
    [{ phase: 'connected', ...ON_SYSTEM }, true],
    [{ phase: 'connected', ...ON_SYSTEM }, false],
  ],
  [
    'the app may take over the ringing',
    [{ phase: 'ringing', ...ON_SYSTEM }, false],
    [{ phase: 'ringing' }, true],
  ],
])('%s', (_, ...steps) => {
  let memo: CallEntryMemo = { prevPhase: 'idle' };
  const pushes = steps.map(([now]) => {
    const base = { phase: 'idle', meetingId: 'm', pathname: '/chat/1', systemOwnsIncoming: false };
    const step = callEntryStep(memo, { ...base, ...now } as Parameters<typeof callEntryStep>[1]);
    memo = step.memo;
    return step.push;
  });
  expect(pushes).toEqual(steps.map(([, push]) => push));
});

test.each([
  ['push', {}],
  ['done', { elapsedMs: 5001 }],
  ['wait', { elapsedMs: 9000, appVisible: false }],
  ['done', { pathname: '/call/m' }],
  ['wait', { phase: 'idle' }],
] as const)('just started, the app says "%s" with %o', (step, now) => {
  const base = { phase: 'connected', meetingId: 'm', pathname: '/', elapsedMs: 0 } as const;
  expect(mountNavStep({ ...base, appVisible: true, systemOwnsIncoming: false, ...now })).toBe(step);
});

test.each([
  ['stay', { phase: 'ended' }],
  ['back', { phase: 'idle' }],
  ['stay', { phase: 'idle', hasOutcome: true }],
  ['stay', { phase: 'idle', leftRoute: 'm' }],
  ['back', { phase: 'ending', localHangup: true }],
  ['replace', { phase: 'calling', stateMeetingId: 'n' }],
  ['back', { phase: 'ringing', stateMeetingId: 'n', systemOwnsIncoming: true }],
] as const)('the screen of a call says "%s" with %o', (step, now) => {
  const base = { leftRoute: null, routeMeetingId: 'm', stateMeetingId: 'm', localHangup: false };
  const rest = { systemOwnsIncoming: false, hasOutcome: false };
  expect(callScreenNavStep({ ...base, ...rest, ...now })).toBe(step);
});

test('"connecting" covers the app for a call that was answered outside, but no meeting', () => {
  const covered = ['/call', '/call/m', '/chat/1', '/call/group', '/call/conference-invite'];
  expect(covered.map(callConnectingMayCover)).toEqual([true, true, true, false, false]);

  const page: Parameters<typeof shouldShowCallConnecting>[0] = {
    phase: 'ringing',
    accepting: 'banner',
    ...{ pathname: '/', isCaller: false, elapsedMs: 0 },
    ...{ systemOwnsIncoming: false, systemAnswered: false, coldStartWindow: false, maxWaitMs: 9 },
  };
  expect(shouldShowCallConnecting(page)).toBe(true);
  expect(shouldShowCallConnecting({ ...page, pathname: '/call/m' })).toBe(false);
  expect(shouldShowCallConnecting({ ...page, accepting: 'in-app' })).toBe(false);
  const coldStart = { ...page, accepting: undefined, coldStartWindow: true };
  expect(shouldShowCallConnecting(coldStart)).toBe(true);
  expect(shouldShowCallConnecting({ ...coldStart, elapsedMs: 9 })).toBe(false);
});

test('an invitation to a meeting opens once', () => {
  const invite = { invite: { meetingId: 'm' }, autoJoin: false };
  const ask = (change: object) =>
    shouldOpenConferenceInvite({
      ...{ invite, prev: null, pathname: '/', fresh: true, systemOwnsIncoming: false },
      ...change,
    });
  expect([ask({}), ask({ prev: invite }), ask({ fresh: false })]).toEqual([true, false, false]);
  const accepted = { invite: { ...invite, autoJoin: true }, prev: invite };
  expect([ask(ON_SYSTEM), ask({ ...ON_SYSTEM, ...accepted })]).toEqual([false, true]);
});
