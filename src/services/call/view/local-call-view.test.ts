import { expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import { didNamed } from '../../../../test/did-named';
import {
  canStartOutgoing,
  isCallActive,
  isRinging,
  pushCallOver,
  pushOver,
  pushRingHolderKeys,
  ringingCallKey,
  secondCallDisposition,
} from './call-view-rules';
import { createCallRefResolveModule } from './create-call-ref-resolve';
import { createLocalCallViewSources } from './create-local-call-view-sources';
import { type CallViewSources, deriveLocalCallView, nextViewDeadline } from './local-call-view';

const TS = 1_700_000_000_000;
const ME = didNamed('me');

const call = (phase: CallViewSources['call']['phase'], more = {}): CallViewSources['call'] => ({
  phase,
  meetingId: 'one',
  mediaType: 'audio',
  ...more,
});
const HELD = { meetingId: 'held', mediaType: 'video', ts: TS, ttlMs: 100 } as const;
const meeting = (conn: CallViewSources['conference']['conn'], more = {}) => ({
  meetingId: 'conf',
  hostDid: didNamed('host'),
  selfDid: ME,
  seededFromInvite: false,
  conn,
  ...more,
});
const invite = (meetingId: string, more = {}) => ({
  ...{ meetingId, inviterDid: didNamed('ann') },
  mediaType: 'video' as const,
  ts: TS,
  autoJoin: false,
  ...more,
});

const sources = (given: Partial<CallViewSources>): CallViewSources => ({
  call: { phase: 'idle' },
  conference: meeting('idle', { meetingId: '' }),
  invite: null,
  links: () => null,
  ...given,
});
const view = (given: Partial<CallViewSources>, now = TS) =>
  deriveLocalCallView(sources(given), now);

/** Formats each call as kind, key, direction, stage and role: "1v1 one in ringing primary". */
const shown = (...args: Parameters<typeof view>) =>
  view(...args).calls.map(({ kind, key, dir, stage, role }) =>
    [kind, key, dir, stage, role].join(' '),
  );

test.each<[string, Partial<CallViewSources>, string[]]>([
  ['nothing', {}, []],
  ['a call that is over', { call: call('ended') }, []],
  ['dialing', { call: call('calling') }, ['1v1 one out dialing primary']],
  ['ringing', { call: call('ringing') }, ['1v1 one in ringing primary']],
  [
    'answering',
    { call: call('ringing', { accepting: 'banner' }) },
    ['1v1 one in answering primary'],
  ],
  ['talking', { call: call('rekeying', { isCaller: true }) }, ['1v1 one out live primary']],
  [
    'a held call',
    { call: call('connected', { pendingInvite: HELD }) },
    ['1v1 one in live primary', '1v1 held in ringing waiting'],
  ],
  [
    'a held call alone',
    { call: { phase: 'idle', pendingInvite: HELD } },
    ['1v1 held in ringing waiting'],
  ],
  [
    'a live meeting before a call that ends',
    { call: call('ending'), conference: meeting('reconnecting') },
    ['1v1 one in ending waiting', 'conf conf in live primary'],
  ],
  [
    'a second meeting',
    { conference: meeting('connected'), invite: invite('other') },
    ['conf conf in live primary', 'conf other in ringing waiting'],
  ],
  [
    'an own meeting before it connects',
    { conference: meeting('idle', { hostDid: ME }) },
    ['conf conf out connecting primary'],
  ],
  [
    'a meeting whose invite is gone',
    { conference: meeting('idle', { seededFromInvite: true }) },
    [],
  ],
])('shows %s', (_name, given, calls) => {
  expect(shown(given)).toEqual(calls);
});

test('knows who hosts a meeting, and whether it has video', () => {
  const hosted = { conference: meeting('connected', { hostDid: ME }) };
  expect(view(hosted).live).toMatchObject({ hosting: true, isVideo: false });
  expect(view({ ...hosted, invite: invite('conf') }).live).toMatchObject({ isVideo: true });
});

test('an invite rings for a minute, a held call as long as it says', () => {
  const given = { invite: invite('conf'), call: call('idle', { pendingInvite: HELD }) };
  const changes = [TS, TS + 101, TS + 60_001].map((now) => [
    view(given, now).calls.length,
    nextViewDeadline(sources(given), now),
  ]);
  expect(changes).toEqual([
    [2, TS + 101],
    [1, TS + 60_001],
    [0, null],
  ]);
  expect([TS + 100, TS + 60_000].map((now) => view(given, now).calls.length)).toEqual([2, 1]);

  const conference = meeting('idle', { seededFromInvite: true });
  const accepted = { conference, invite: invite('conf', { autoJoin: true }) };
  expect(shown(accepted, TS + 60_001)).toEqual(['conf conf in answering primary']);
  expect(shown({ conference, invite: invite('conf') }, TS + 60_001)).toEqual([]);
});

test.each<[string, Partial<CallViewSources>, object]>([
  [
    'no call',
    {},
    { active: false, outgoing: true, rings: false, second: 'ring', key: null, push: [] },
  ],
  [
    'a ringing call',
    { call: call('ringing') },
    { outgoing: true, rings: true, second: 'busy', key: 'one', push: ['one'] },
  ],
  [
    'a call that is being answered',
    { call: call('ringing', { accepting: 'in-app' }) },
    { outgoing: false, rings: false, second: 'busy', key: 'one', push: ['one'] },
  ],
  [
    'a live call',
    { call: call('connected') },
    { outgoing: false, rings: false, second: 'waiting', key: null, push: ['one'] },
  ],
  [
    'a live call and a held one',
    { call: call('connected', { pendingInvite: HELD }) },
    { outgoing: false, rings: false, second: 'busy', key: null, push: ['one', 'held'] },
  ],
  [
    'a ringing meeting',
    { invite: invite('conf') },
    { outgoing: true, rings: true, second: 'ring', key: 'conf', push: ['conf'] },
  ],
  [
    'a second meeting that rings',
    { conference: meeting('connected'), invite: invite('other') },
    { outgoing: false, rings: false, second: 'waiting', key: null, push: [] },
  ],
  ['a call that ends', { call: call('ending') }, { outgoing: false, second: 'busy', push: [] }],
])('everybody concludes the same from %s', (_name, given, conclusions) => {
  const current = view(given);
  const push = pushRingHolderKeys(current);
  expect(pushCallOver(current)).toBe(push.length === 0);
  expect({
    active: isCallActive(current),
    outgoing: canStartOutgoing(current),
    rings: isRinging(current),
    second: secondCallDisposition(current),
    key: ringingCallKey(current),
    push,
  }).toMatchObject({ active: true, ...conclusions });
});

test('a push is over with its call, and without a link with all calls', () => {
  const one = view({ call: call('connected') });
  const links = (ref: string) => ({ toOne: 'one', toGone: 'gone' })[ref] ?? null;
  const refs = ['', 'one', 'toOne', 'toGone', 'unknown'];
  expect(refs.map((ref) => pushOver(one, ref, links))).toEqual([false, false, false, true, false]);
  const ending = view({ call: call('ending') });
  expect(refs.map((ref) => pushOver(ending, ref, links))).toEqual([true, true, true, true, true]);
});

test('reads and watches all stores together', () => {
  const ends = [vi.fn(), vi.fn(), vi.fn(), vi.fn()] as const;
  const { selfDid: _, ...conference } = meeting('connected');
  const { autoJoin, ...pending } = invite('conf');
  const { readViewSources, subscribeViewSources } = createLocalCallViewSources({
    currentCallState: () => call('calling'),
    conferenceState: () => ({ ...conference, members: [{ did: ME, isSelf: true }] }),
    pendingInvite: () => ({ invite: pending, inviterDid: didNamed('ann'), autoJoin }),
    snapshotCallRefLinks: () => new Map([['ref', 'conf']]),
    subscribeCallState: () => ends[0],
    subscribeConference: () => ends[1],
    subscribePendingInvite: () => ends[2],
    subscribeCallRefLinks: () => ends[3],
  });
  const { links, ...read } = readViewSources();
  expect(read).toEqual({
    call: call('calling'),
    conference: meeting('connected'),
    invite: invite('conf'),
  });
  expect([links('ref'), links('x')]).toEqual(['conf', null]);
  subscribeViewSources(() => {})();
  for (const end of ends) expect(end).toHaveBeenCalledOnce();
});

test.each<[string, string, number, string | null | undefined, Did | undefined]>([
  ['a push that rings', 'ref', TS + 60_000, 'conf', didNamed('ann')],
  ['a push that has named nobody', 'ref', TS + 60_000, 'conf', undefined],
  ['a push that has named somebody else', 'ref', TS + 60_000, null, didNamed('ben')],
  ['a push after the invite', 'ref', TS + 60_001, null, didNamed('ann')],
  ['a message without a push', 'other', TS, undefined, didNamed('ann')],
])('links %s to the meeting invite', (_name, ref, now, freshInviteMeetingId, callerDid) => {
  const resolvePushedRef = vi.fn(() => 'linked');
  const { notePushedRefDecoded } = createCallRefResolveModule({
    readViewSources: () => sources({ invite: invite('conf') }),
    resolvePushedRef,
    incomingCallHints: {
      ...{ presentedRefs: () => ['ref'], snapshot: () => [{}, {}] },
      announced: () => ({ callerDid }),
    },
    now: () => now,
  });
  const isAsked = freshInviteMeetingId !== undefined;
  expect(notePushedRefDecoded(ref, 'other')).toBe(isAsked ? 'linked' : null);
  const facts = { decodedKind: 'other', pushedCount: 2, freshInviteMeetingId };
  expect(resolvePushedRef.mock.calls).toEqual(isAsked ? [[ref, facts]] : []);
});
