import { beforeEach, expect, test, vi } from 'vitest';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid } from '@/lib/did';
import type { CallKind, CallSignal } from '@/services/relay/call-signal';
import { CallTerminal, InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import {
  CALL_EVENT_BUFFER_CAPACITY,
  CALL_EVENT_RETENTION_MS,
  type CallEvent,
  createCallEventIngress,
} from './call-event-ingress';
import { callRefLink } from './call-ref-links';
import { createCallTerminalStore } from './call-terminal-store';
import { incomingCallHints } from './incoming-call-hints';

const ME = canonicalDid('a'.repeat(32));
const OTHER = canonicalDid('b'.repeat(32));

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  return () => vi.useRealTimers();
});

async function setUp() {
  const saved = new Map<string, unknown>();
  const kv = {
    get: async (key: string) => saved.get(key),
    set: vi.fn(async (key: string, value: unknown) => void saved.set(key, value)),
  };
  const createIngress = () =>
    createCallEventIngress({ terminals: createCallTerminalStore({ kv }) });
  const ingress = createIngress();
  await ingress.activateAccount(ME);

  const isThere = { value: true };
  const consume = vi.fn(async (_event: CallEvent) => {});
  ingress.bind({ accepts: () => isThere.value, consume });
  const refs = () => consume.mock.calls.map(([event]) => event.ref);
  const suppressed: string[] = [];
  ingress.subscribeSuppressed((meetingId) => suppressed.push(meetingId));
  return { ingress, createIngress, kv, isThere, consume, refs, suppressed };
}

function anEvent(
  ref: string,
  type: CallKind = 'call.invite',
  { fromSelf = false, ...signal }: Partial<CallSignal['signal']> & { fromSelf?: boolean } = {},
): CallEvent {
  const origin = { accountDid: ME, source: 'waku' as const, receivedAt: serverTimeNow() };
  return {
    ...{ ref, ...origin },
    signal: { type, peerDid: OTHER, fromSelf, signal: { meetingId: 'm', ts: 1, ...signal } },
  };
}

test('an event that comes by two roads is handed over once', async () => {
  const { ingress, consume } = await setUp();
  const results = [ingress.accept(anEvent('1')), ingress.accept(anEvent('1'))];
  expect(await Promise.all(results)).toEqual(['delivered', 'duplicate']);
  expect(await ingress.accept(anEvent('1'))).toBe('duplicate');
  expect(callRefLink('1')).toBe('m');

  // One message can contain several generations of a meeting's media keys. Each generation counts
  // as an event of its own.
  const rekey = (generation: number) =>
    ingress.accept(anEvent('2', 'call.group_rekey', { generation }));
  expect([await rekey(3), await rekey(4), await rekey(4)]).toEqual([
    ...['delivered', 'delivered', 'duplicate'],
  ]);
  expect(consume).toHaveBeenCalledTimes(3);
});

test('nobody keeps a call from ringing by using the number of its message before', async () => {
  const { ingress } = await setUp();
  const event = anEvent('1', 'call.ringing', { meetingId: 'n' });
  const stranger = { ...event.signal, peerDid: canonicalDid('c'.repeat(32)) };
  expect(await ingress.accept({ ...event, signal: stranger })).toBe('delivered');
  expect(await ingress.accept(anEvent('1'))).toBe('delivered');
});

test("a push that names a caller leads to nobody else's call", async () => {
  const { ingress } = await setUp();
  incomingCallHints.activateAccount(ME);
  const now = serverTimeNow();
  const push = { accountDid: ME, receivedAt: now, eventAt: now, media: 'audio' as const };
  for (const ref of ['8', '9']) {
    incomingCallHints.offer({ ...push, ref, callerDid: OTHER, source: 'unknown' });
  }
  const event = anEvent('8', 'call.group_invite');
  const stranger = { ...event.signal, peerDid: canonicalDid('c'.repeat(32)) };
  await ingress.accept({ ...event, signal: stranger });
  await ingress.accept(anEvent('9', 'call.group_invite'));
  expect([callRefLink('8'), callRefLink('9')]).toEqual([null, 'm']);
});

test('what could not be handed over is taken in anew, also by whoever waited for it', async () => {
  const { ingress, consume } = await setUp();
  consume.mockRejectedValueOnce(new Error('busy'));
  const [first, second] = [ingress.accept(anEvent('1')), ingress.accept(anEvent('1'))];
  await expect(first).rejects.toThrow('busy');
  expect(await second).toBe('delivered');
});

test.each([
  ['a hang-up', anEvent('end', 'call.hangup')],
  ['an answer of another own device', anEvent('end', 'call.accept', { fromSelf: true })],
])('after %s no invite of that call rings for two minutes', async (_, end) => {
  const { ingress, createIngress, suppressed } = await setUp();
  expect(await ingress.accept(end)).toBe('delivered');
  expect(await ingress.accept(anEvent('1'))).toBe('suppressed');
  expect([suppressed, ingress.hasTerminated('m')]).toEqual([['m'], true]);

  // A new instance over the same storage stands for a restart of the app. It must still know that
  // the call has ended.
  const next = createIngress();
  await next.activateAccount(ME);
  expect(await next.accept(anEvent('1'))).toBe('suppressed');

  // An invite to a group meeting that has an invite id gets through even though the meeting has
  // ended, because the media server can confirm such an invite.
  const inviteWindow = InviteWindow.fromPartial({ inviteId: new Uint8Array(16) });
  const anew = anEvent('2', 'call.group_invite', { inviteWindow });
  expect(await ingress.accept(anew)).toBe('delivered');

  vi.advanceTimersByTime(CALL_EVENT_RETENTION_MS + 1);
  expect(await ingress.accept(anEvent('3'))).toBe('delivered');
});

test('nobody hears of damaged ends, own group invites and other identities', async () => {
  const { ingress, consume } = await setUp();
  const terminal = CallTerminal.fromPartial({ meetingId: 'short' });
  expect(await ingress.accept(anEvent('1', 'call.hangup', { terminal }))).toBe('suppressed');
  const own = anEvent('2', 'call.group_invite', { fromSelf: true });
  expect(await ingress.accept(own)).toBe('suppressed');
  expect(await ingress.accept({ ...anEvent('3'), accountDid: OTHER })).toBe('foreign');
  ingress.deactivate();
  expect(await ingress.accept(anEvent('4'))).toBe('foreign');
  expect(consume).not.toHaveBeenCalled();
});

test('events wait for whoever takes them, in their order, but not for ever', async () => {
  const { ingress, isThere, consume, refs } = await setUp();
  isThere.value = false;
  const results = [ingress.accept(anEvent('old')), ingress.accept(anEvent('old'))];
  expect(await Promise.all(results)).toEqual(['buffered', 'buffered']);
  expect(await ingress.accept(anEvent('old'))).toBe('buffered');
  vi.advanceTimersByTime(CALL_EVENT_RETENTION_MS + 1);
  for (let n = 0; n <= CALL_EVENT_BUFFER_CAPACITY; n += 1) {
    await ingress.accept(anEvent(`${n}`, 'call.ringing'));
  }
  expect([ingress.holds('old'), ingress.holds('0'), ingress.holds('1')]).toEqual([
    ...[false, false, true],
  ]);

  isThere.value = true;
  consume.mockRejectedValueOnce(new Error('busy'));
  await expect(ingress.flush()).rejects.toThrow('busy');
  expect(refs().slice(0, 3)).toEqual(['1', '2', '3']);
  expect(refs()).toHaveLength(CALL_EVENT_BUFFER_CAPACITY);
  await ingress.flush();
  expect(refs().at(-1)).toBe('1');
  expect(ingress.holds('1')).toBe(false);

  // If an event arrives before the code that handles it is ready, the journal keeps its message and
  // delivers it again, maybe much later.
  vi.advanceTimersByTime(10 * CALL_EVENT_RETENTION_MS);
  expect(await ingress.accept(anEvent('1', 'call.missed'))).toBe('duplicate');
});

test('an identity that signs out meanwhile hears of nothing', async () => {
  const { ingress, kv, consume } = await setUp();
  let saved = () => {};
  kv.set.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        saved = () => resolve(undefined);
      }),
  );
  const ending = ingress.accept(anEvent('1', 'call.hangup'));
  await vi.waitFor(() => expect(kv.set).toHaveBeenCalled());
  const next = ingress.activateAccount(OTHER);
  saved();
  expect(await ending).toBe('foreign');
  await next;
  expect([consume.mock.calls.length, ingress.hasTerminated('m')]).toEqual([0, false]);
});
