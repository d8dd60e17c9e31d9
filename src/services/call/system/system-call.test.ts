import { expect, test } from 'vitest';
import type { SystemCallAction, SystemCallEntry } from '@/platform/calls/system-call-ui';
import type { LocalCallView } from '@/services/call/view/local-call-view';
import { deriveCallPresentationView } from './call-presentation';
import { planAction } from './system-call-actions';
import { createSystemCallMemory } from './system-call-memory';
import { desired, endReason, reconcile } from './system-call-reconcile';
import type { PresentedCall, PresentedCalls } from './system-call-types';

// Calls are identified by their keys: "a" is usually the first call, "b" the second.

const callOf = (key: string, changes: Partial<PresentedCall> = {}): PresentedCall => ({
  ...{ key, kind: '1v1', dir: 'in', stage: 'ringing', isVideo: false, role: 'primary' },
  ...changes,
});

const viewOf = (...calls: PresentedCall[]): PresentedCalls => ({
  calls,
  live: calls.find(({ role, stage }) => role === 'primary' && stage === 'live') ?? null,
});

const domainOf = (...calls: PresentedCall[]) => viewOf(...calls) as LocalCallView;

const hint = (ref: string, action: object | null = null) =>
  ({ ref, media: 'audio', action }) as { ref: string; media: 'audio'; action: null };

const entryOf = (ref: string, changes: Partial<SystemCallEntry> = {}): SystemCallEntry => ({
  ...{ ref, dir: 'in', answered: false },
  ...changes,
});

const keysOf = ({ calls }: PresentedCalls) => calls.map(({ key, role }) => `${key} ${role}`);

function present(changes: Partial<Parameters<typeof deriveCallPresentationView>[0]>) {
  const { calls, systemCalls } = deriveCallPresentationView({
    ...{ domain: domainOf(), hints: [], native: [], platform: 'ios', ownsIncoming: true },
    links: () => null,
    ...changes,
  });
  return [keysOf(calls), keysOf(systemCalls)];
}

test('pushes show as calls until their call is here', () => {
  const hints = [hint('x'), hint('y')];
  expect(present({ hints })).toEqual([
    ['x primary', 'y waiting'],
    ['x primary', 'y primary'],
  ]);
  expect(present({ hints, platform: 'android' })[1]).toEqual([]);
  expect(
    present({ hints: [hint('x', { kind: 'reject' }), hint('y', { redeemed: true })] }),
  ).toEqual([[], []]);

  const links = (ref: string) => (ref === 'x' ? 'a' : null);
  expect(present({ hints: [hint('x')], links })[0]).toEqual([]);
  expect(present({ hints: [hint('x')], links, held: () => true })[0]).toEqual(['x primary']);
  const domain = domainOf(callOf('a'));
  expect(present({ hints: [hint('x')], links, held: () => true, domain })[0]).toEqual([
    'a primary',
  ]);
});

test('the system rings for a second call only while people talk in the first', () => {
  const second = callOf('b', { role: 'waiting' });
  const ringing = domainOf(callOf('a'), second);
  expect(present({ domain: ringing })[1]).toEqual(['a primary']);
  expect(present({ domain: ringing, ownsIncoming: false })[1]).toEqual([]);
  const talking = domainOf(callOf('a', { stage: 'live' }), second);
  expect(present({ domain: talking })[1]).toEqual(['a primary', 'b waiting']);
});

/** Returns the steps that adapt the system's call screen to the app's calls, as lines of text. */
function compare(
  calls: PresentedCall[],
  snapshot: SystemCallEntry[],
  changes: Partial<Parameters<typeof reconcile>[0]> = {},
) {
  const view = viewOf(...calls);
  const { ops, ...flags } = reconcile({
    ...{ centralized: true, owns: true, snapshot, view, lastResult: null },
    desired: desired(view, { centralized: true, owns: true, ...changes }),
    memo: createSystemCallMemory(),
    links: () => null,
    ...changes,
  });
  const lines = ops.map((op) =>
    Object.values(op)
      .filter((part) => part !== '')
      .join(' '),
  );
  return { lines, ...flags };
}

test.each<[string, PresentedCall[], SystemCallEntry[], string[]]>([
  ['one that rings is reported', [callOf('a')], [], ['reportIncoming a false']],
  [
    'one that this device places is started',
    [callOf('a', { dir: 'out', stage: 'dialing' })],
    [],
    ['startOutgoing a false'],
  ],
  ['one that was answered in the app is not', [callOf('a', { stage: 'connecting' })], [], []],
  [
    'one that was answered there is confirmed when it connects',
    [callOf('a', { stage: 'live' })],
    [entryOf('a', { answered: true })],
    ['update a a false', 'answerReady a', 'confirm a'],
  ],
  [
    'an outgoing one is said to be connected',
    [callOf('a', { dir: 'out', stage: 'live' })],
    [entryOf('a', { dir: 'out', answered: true })],
    ['update a a false', 'reportOutgoingConnected a'],
  ],
  ['one on its way out is left alone', [callOf('a', { stage: 'ending' })], [entryOf('a')], []],
  [
    'of two entries for one call the answered one stays',
    [callOf('a')],
    [entryOf('x', { linked: 'a' }), entryOf('a', { answered: true })],
    ['end x elsewhere true'],
  ],
  [
    'a second one is declined while people talk in the first',
    [callOf('a', { stage: 'live' }), callOf('b', { role: 'waiting' })],
    [entryOf('b')],
    ['end b declined false'],
  ],
  ['one that nobody knows stays: its push may come', [], [entryOf('x')], []],
])('of the calls on the system screen, %s', (_, calls, snapshot, lines) => {
  expect(compare(calls, snapshot).lines).toEqual(lines);
});

test('what is known of a call decides how it is ended on the system screen', () => {
  const memo = createSystemCallMemory();
  memo.seen.set('a', { kind: '1v1', dir: 'in', stage: 'ringing' });
  const entries = [entryOf('a')];
  const lines = (changes: object) => compare([], entries, changes).lines;
  expect(lines({ terminated: () => true })).toEqual(['end a remote false']);
  expect(lines({ memo, lastResult: 'rejected' })).toEqual(['end a declined false']);
  expect(lines({ memo, lastResult: 'rejected', hold: new Set(['a']) })).toEqual([]);
  expect(lines({ owns: false })).toEqual(['end a remote true']);
  expect(lines({ conferenceAnsweredElsewhere: () => true })).toEqual(['end a elsewhere false']);

  const seen = { kind: '1v1', dir: 'in', stage: 'hint' } as const;
  expect(endReason(seen, 'rejected')).toBe('unanswered');
  expect(endReason({ ...seen, dir: 'out', stage: 'dialing' }, 'rejected')).toBe('remote');
});

test('an answer on the system screen is pending until the app connects', () => {
  const answered = [entryOf('a', { answered: true })];
  expect(compare([callOf('a')], answered).answeredPending).toBe(true);
  expect(compare([], answered).answeredPending).toBe(true);
  expect(compare([callOf('a', { stage: 'connecting' })], answered).answeredPending).toBe(false);
});

const HOSTED = { kind: 'conf', dir: 'out', stage: 'live', hosting: true } as const;
const SECOND = callOf('b', { role: 'waiting' });

test.each<[string, Partial<SystemCallAction>, PresentedCall[], string[]]>([
  ['answering a call answers it', { action: 'accept' }, [callOf('a')], ['accept a']],
  ['answering a push hands it on', { action: 'accept' }, [], ['banner accept a']],
  [
    'answering an invitation joins',
    { action: 'accept' },
    [callOf('a', { kind: 'conf' })],
    ['markAutoJoin'],
  ],
  [
    'answering a second call declines it',
    { action: 'accept', id: 'b' },
    [callOf('a', { stage: 'live' }), SECOND],
    ['suppress b', 'end b declined false'],
  ],
  [
    'ending a ringing call declines it',
    { action: 'end' },
    [callOf('a')],
    ['suppress a', 'reject a'],
  ],
  ['ending a push declines it', { action: 'end' }, [], ['suppress a', 'banner reject a']],
  [
    'ending a live call hangs up',
    { action: 'end' },
    [callOf('a', { stage: 'live' })],
    ['suppress a', 'hangup a'],
  ],
  ['ending a meeting leaves it', { action: 'end' }, [callOf('a', HOSTED)], ['suppress a', 'leave']],
  [
    'ending a hosted meeting for a second call does nothing',
    { action: 'end' },
    [callOf('a', HOSTED), SECOND],
    [],
  ],
  [
    'a ringing call that is gone was not declined',
    { action: 'gone' },
    [callOf('a')],
    ['suppress a'],
  ],
  [
    'a live call that is gone is hung up',
    { action: 'gone' },
    [callOf('a', { stage: 'live' })],
    ['suppress a', 'hangup a'],
  ],
  [
    'muting a call turns its microphone off',
    { action: 'mute', muted: true },
    [callOf('a', { stage: 'live' })],
    ['setMic false a'],
  ],
  [
    'unmuting what is not muted is done already',
    { action: 'mute', muted: false },
    [callOf('a', { stage: 'live' })],
    ['muteResult true a'],
  ],
  [
    'nobody unmutes whom the host has muted',
    { action: 'mute', muted: false },
    [callOf('a', HOSTED)],
    ['muteResult false a'],
  ],
])('%s', (_, action, calls, lines) => {
  const effects = planAction(
    { action: 'end', id: 'a', ...action },
    {
      ...{ centralized: true, view: viewOf(...calls), snapshot: [], links: () => null },
      ...{ suppressed: () => false, acceptingSecond: null, micOn: true },
      conferenceMic: { on: false, mutedByHost: true },
    },
  );
  expect(effects.map((effect) => Object.values(effect).join(' '))).toEqual(lines);
});

test('whatever is done with a call that is over ends it there', () => {
  const effects = planAction(
    { action: 'mute', id: 'x', muted: true },
    {
      ...{ centralized: true, view: viewOf(), snapshot: [], links: () => 'a' },
      ...{ suppressed: () => false, terminated: (key: string) => key === 'a' },
      ...{ acceptingSecond: null, micOn: null, conferenceMic: null },
    },
  );
  expect(effects).toMatchObject([{ keys: ['a', 'x'] }, { do: 'end', ref: 'x', reason: 'remote' }]);
});
