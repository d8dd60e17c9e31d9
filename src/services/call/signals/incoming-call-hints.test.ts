import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import {
  createIncomingCallHints,
  INCOMING_CALL_HINT_CAPACITY,
  INCOMING_CALL_HINT_TTL_MS,
} from './incoming-call-hints';
import { pushDeliveryStance, readAccountFacts } from './push-delivery-stance';
import { routeIncomingCallHint } from './route-incoming-call-hint';

const ME = canonicalDid('a'.repeat(32));
const OTHER = canonicalDid('b'.repeat(32));
const same = (ref: string, key: string) => ref === key;
const SAID = { media: 'audio', callerDid: OTHER } as const;
const CALL = { ...SAID, meetingId: '1' };

function setUp() {
  const clock = { now: 1000 };
  const hints = createIncomingCallHints({ now: () => clock.now });
  const offer = (ref: string, accountDid = ME) =>
    hints.offer({
      ...{ ref, accountDid, receivedAt: clock.now, eventAt: 1 },
      ...{ media: 'audio', source: 'push' },
    });
  const refs = () => hints.snapshot().map(({ ref }) => ref);
  return { clock, hints, offer, refs };
}

test('what was pressed before the hint counts for it, and is carried out once', () => {
  const { hints, offer } = setUp();
  expect([offer('1'), hints.recordAction('1', 'accept', SAID)]).toEqual([false, true]);
  hints.activateAccount(ME);
  expect(offer('1')).toBe(true);
  expect(hints.snapshot()[0]?.action?.kind).toBe('accept');

  expect(hints.redeemMatchingAction(CALL, same)?.kind).toBe('accept');
  expect(hints.redeemMatchingAction(CALL, same)).toBeNull();
  expect(hints.peekMatchingAction('1', same)?.redeemed).toBe(true);
  expect(hints.takeMatchingAction(CALL, same)?.kind).toBe('accept');
  expect(hints.peekMatchingAction('1', same)).toBeNull();
});

test('a call can still be rejected after "accept", but not the other way round', () => {
  const { hints } = setUp();
  const press = (kind: 'accept' | 'reject') => hints.recordAction('1', kind, SAID);
  expect(['accept', 'accept', 'reject', 'accept'].map((kind) => press(kind as 'accept'))).toEqual([
    ...[true, false, true, false],
  ]);
});

test('a hint keeps its banner, is forgotten after two minutes, and gives way to newer ones', () => {
  const { clock, hints, offer, refs } = setUp();
  hints.activateAccount(ME);
  offer('1');
  hints.markPresented('1');
  offer('1');
  expect([hints.presentedRefs(), hints.firstPresentedAt()]).toEqual([['1'], 1000]);

  clock.now += INCOMING_CALL_HINT_TTL_MS;
  expect(refs()).toEqual(['1']);
  clock.now += 1;
  expect(refs()).toEqual([]);

  for (let n = 0; n <= INCOMING_CALL_HINT_CAPACITY; n += 1) offer(`${n}`);
  expect([refs().length, refs()[0]]).toEqual([INCOMING_CALL_HINT_CAPACITY, '1']);
  hints.activateAccount(OTHER);
  expect(refs()).toEqual([]);
});

test.each([
  [{ loggedIn: false, activeDid: ME }, ME, 'logged-out'],
  [{ loggedIn: true, activeDid: ME }, ME, 'deliver'],
  [{ loggedIn: true, activeDid: OTHER }, ME, 'other-identity'],
  [{ loggedIn: true, activeDid: null }, ME, 'unknown'],
] as const)('with %o signed in, a push for %s is "%s"', (facts, target, stance) => {
  expect(pushDeliveryStance(facts, target)).toBe(stance);

  const { hints, refs } = setUp();
  const endNative = vi.fn();
  const push = { ref: '1', targetDid: target, receivedAt: 1000, eventAt: 1, facts };
  const options = { registry: hints, endNative };
  const result = routeIncomingCallHint({ ...push, media: 'video', source: 'push' }, options);
  const isTaken = stance === 'deliver' || stance === 'unknown';
  expect([result, refs(), endNative.mock.calls.length]).toEqual(
    isTaken ? ['accepted', ['1'], 0] : ['foreign', [], 1],
  );
});

test('a phone that can not read who is signed in rings', async () => {
  const broken = { get: () => Promise.reject(new Error('locked')) };
  expect(await readAccountFacts(broken)).toEqual({ loggedIn: true, activeDid: null });
  const stored: Record<string, unknown> = {
    'auth.session.v1': true,
    'auth.identity.v1': { did: ME },
  };
  const facts = await readAccountFacts({ get: async (key) => stored[key] });
  expect(facts).toEqual({ loggedIn: true, activeDid: ME });
});
