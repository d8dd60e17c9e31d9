import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { createSnapshot } from '@/lib/snapshot';
import { clearCallRefLinks } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import type { LocalCallView } from '@/services/call/view/local-call-view';
import type { PushEnvelope } from '@/services/push/receive/push-envelope';
import { createBannerCalls } from './banner-calls';
import type { CallNeighbours } from './call-neighbours';
import { type CallPushPorts, createCallPushes } from './call-pushes';

const [ANN, BEN, CAT] = ['a', 'b', 'c'].map((digit) => canonicalDid(digit.repeat(32))) as [
  Did,
  Did,
  Did,
];

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  incomingCallHints.activateAccount(null);
  clearCallRefLinks();
});
afterEach(() => void vi.useRealTimers());

/** Ann's phone receives a push for a call from Ben. No call arrives until `ringFrom` is called. */
function setUp({ wants = true, mayCall = true, current = 'background', groupName = '' } = {}) {
  const caller = createSnapshot<Did | null>(null);
  const shown = new Set<string>();
  let rings = 0;
  const nothing = async () => {};
  const neighbours = {
    appState: { current },
    calls: {
      subscribeCallState: caller.subscribe,
      ringForIncomingPush: async () => {
        rings += 1;
      },
    },
    invites: { subscribePendingInvite: () => () => {} },
    foreground: { begin: nothing, end: nothing, stopRing: nothing },
    choices: { wants: async () => wants, previewLevel: async () => 'sender' },
    presenter: {
      presentCall: async (id: string) => void shown.add(id),
      dismiss: async (id: string) => void shown.delete(id),
    },
    bannerCalls: createBannerCalls({
      incomingCallerIdentity: () => ({ did: caller.get() ?? NOBODY }),
    }),
    callView: (): LocalCallView => ({
      live: null,
      calls: caller.get()
        ? [
            {
              key: 'call',
              kind: '1v1',
              dir: 'in',
              stage: 'ringing',
              isVideo: false,
              role: 'primary',
            },
          ]
        : [],
    }),
  };
  const ports = {
    messages: { refreshRealtime: nothing, syncOffline: vi.fn(async () => 0) },
    accountFacts: async () => ({ loggedIn: true, activeDid: ANN }),
    contacts: { findContactByDid: async () => null },
    sessions: { hasGroupNamed: (name: string) => name === 'Walks' },
    mayCall: async () => mayCall,
  };
  const { onCall } = createCallPushes(
    neighbours as unknown as CallNeighbours,
    ports as unknown as CallPushPorts,
  );
  const push = { kind: 'call_audio', ref: 'push', sender: { did: BEN, groupName }, ts: Date.now() };
  return {
    isOver: onCall({ ...push, acct: '', callPayload: '' } as PushEnvelope, ANN),
    ringFrom: caller.set,
    shown: () => shown.size,
    rings: () => rings,
    fetches: () => ports.messages.syncOffline.mock.calls.length,
  };
}

test.each([
  ['Ben himself', true, BEN],
  ['somebody else', false, CAT],
])('when %s rings, the banner that Ben calls stays: %s', async (_, stays, did) => {
  const { isOver, ringFrom, shown } = setUp();
  await vi.advanceTimersByTimeAsync(1000);
  expect(shown()).toBe(1);
  ringFrom(did);
  await vi.advanceTimersByTimeAsync(12_000);
  expect(shown()).toBe(stays ? 1 : 0);
  ringFrom(null);
  await isOver;
});

test.each([
  ['in front it rings without a banner', { current: 'active' }, { shown: 0, rings: 1 }],
  ['nothing is seen or heard by who wants no calls', { wants: false }, { shown: 0, rings: 0 }],
  ['nor of somebody who may not call', { mayCall: false }, { shown: 0, rings: 0 }],
  [
    'nor if they name a group of their own',
    { mayCall: false, groupName: 'Mum' },
    { shown: 0, rings: 0 },
  ],
  [
    'it rings for a meeting of an own group',
    { mayCall: false, groupName: 'Walks' },
    { shown: 1, rings: 1 },
  ],
])('%s, and the call is fetched', async (_, phone, expected) => {
  const { isOver, shown, rings, fetches } = setUp(phone);
  await vi.advanceTimersByTimeAsync(1000);
  expect({ shown: shown(), rings: rings() }).toEqual(expected);
  expect(fetches()).toBe(1);
  await vi.advanceTimersByTimeAsync(12_000);
  await isOver;
});
