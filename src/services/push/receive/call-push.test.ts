import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { callRefLink, linkCallRef } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import {
  type CallPushPorts,
  dismissIncomingCallBanner,
  handleCallPush,
  settleEndedCallPushes,
} from './call-push';
import type { PushEnvelope } from './push-envelope';

const ANN = canonicalDid('a'.repeat(32));
const NOW = 1_700_000_000_000;

let calls = 0;

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Prepares a phone that rings when `push` announces a call, unless `ports` prevent that. */
function setUp(ports: Partial<CallPushPorts> = {}) {
  calls += 1;
  const ref = `ref-${calls}`;
  const meetingId = `meeting-${calls}`;
  incomingCallHints.activateAccount(ANN);
  const hint = { ref, accountDid: ANN, receivedAt: Date.now(), eventAt: NOW };
  incomingCallHints.offer({ ...hint, media: 'audio', source: 'push' });

  const on = new Set<string>();
  const turn = (what: string, isOn: boolean) => async () => {
    if (isOn) on.add(what);
    else on.delete(what);
  };
  const phone = {
    now: Date.now,
    previewLevel: async () => 'sender',
    localPerson: async () => null,
    presenter: { presentCall: turn('banner', true), dismiss: turn('banner', false) },
    startForeground: turn('service', true),
    stopForeground: turn('service', false),
    ringIncoming: turn('ring', true),
    stopRinging: turn('ring', false),
    syncCall: vi.fn(async () => {}),
    isCallActive: () => false,
    waitForRinging: async () => meetingId,
    ...ports,
  } satisfies CallPushPorts;
  const envelope: PushEnvelope = {
    ...{ ref, kind: 'call_audio', acct: '', ts: NOW, sender: { did: ANN }, callPayload: '' },
  };
  return {
    ...{ ref, meetingId, phone },
    on: () => [...on].sort(),
    push: async (more: Partial<PushEnvelope> = {}) =>
      (await handleCallPush({ ...envelope, ...more }, ANN, phone)).reason,
  };
}

const ALL = ['banner', 'ring', 'service'];

test('a call rings before its invite is here, and its banner goes with it', async () => {
  const { push, on, phone, ref, meetingId } = setUp();
  expect(await push()).toBe('ringing');
  expect(on()).toEqual(ALL);
  expect(callRefLink(ref)).toBe(meetingId);
  expect(await settleEndedCallPushes(phone, [meetingId])).toBe(false);
  expect(await settleEndedCallPushes(phone, [])).toBe(true);
  expect(on()).toEqual([]);
});

test('a banner whose invite is under way stays', async () => {
  const { push, on, phone, meetingId } = setUp();
  vi.spyOn(callEventIngress, 'holds').mockReturnValueOnce(true);
  await push();
  expect(await dismissIncomingCallBanner(phone, meetingId)).toBe(false);
  expect(on()).toEqual(ALL);
  expect(await dismissIncomingCallBanner(phone, meetingId)).toBe(true);
  expect(on()).toEqual(['ring', 'service']);
});

test('whatever comes to nothing is taken back', async () => {
  const alone = setUp({ waitForRinging: async () => null });
  expect(await alone.push()).toBe('unreachable');
  expect(alone.on()).toEqual([]);

  // Another call begins while the push waits for its own call to ring, so the ringtone and the
  // foreground service must stay on.
  let isActive = false;
  const besides = setUp({
    isCallActive: () => isActive,
    async waitForRinging() {
      isActive = true;
      return null;
    },
  });
  await besides.push();
  expect(besides.on()).toEqual(['ring', 'service']);
});

test.each([
  ['rings', 'ringing', ALL],
  ['is over', 'unreachable', []],
])('once the call %s, nobody waits for the rest of what is fetched', async (_, reason, left) => {
  const { push, on, phone, meetingId } = setUp({ syncCall: () => new Promise(() => {}) });
  const outcome = reason === 'ringing' ? meetingId : null;
  phone.waitForRinging = () => new Promise((resolve) => setTimeout(resolve, 100, outcome));
  const pushed = push();
  await vi.advanceTimersByTimeAsync(200);
  expect(await pushed).toBe(reason);
  expect(on()).toEqual(left);
});

test('a call that the relay brought first is held, and shown by nobody else', async () => {
  const { push, on, phone } = setUp({ isCallActive: () => true });
  expect(await push()).toBe('ringing');
  expect(phone.syncCall).not.toHaveBeenCalled();
  expect(on()).toEqual([]);
});

test('a call that is old only by the clock of the phone rings with its invite', async () => {
  const { push, on, phone } = setUp();
  expect(await push({ ts: NOW - 5 * 60_000 })).toBe('ringing');
  expect(phone.syncCall).toHaveBeenCalledOnce();
  expect(on()).toEqual([]);
});

test('nothing rings that is over, too old, refused or second', async () => {
  const late = setUp({ waitForRinging: async () => null });
  expect(await late.push({ ts: NOW - 60_001 })).toBe('expired');
  expect(late.on()).toEqual([]);

  const over = setUp();
  linkCallRef(over.ref, over.meetingId);
  vi.spyOn(callEventIngress, 'hasTerminated').mockImplementation((id) => id === over.meetingId);
  expect(await over.push()).toBe('expired');
  expect(over.on()).toEqual([]);

  const second = setUp({ isCallActive: () => true, waitForRinging: async () => null });
  expect(await second.push()).toBe('already-active');
  expect(second.phone.syncCall).toHaveBeenCalledOnce();
  expect(second.on()).toEqual([]);

  const refused = setUp();
  incomingCallHints.recordAction(refused.ref, 'reject', null);
  await refused.push();
  expect(refused.phone.syncCall).toHaveBeenCalledOnce();
  expect(refused.on()).toEqual(['service']);
});
