import { expect, test, vi } from 'vitest';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid } from '@/lib/did';
import { createCallEventIngress } from '@/services/call/signals/call-event-ingress';
import { createCallTerminalStore } from '@/services/call/signals/call-terminal-store';
import type { InboundCallSignal } from '@/services/call/signals/signaling-client';
import { didNamed } from '../../../../test/did-named';
import { createCallSignalIntake } from './call-signal-intake';

const ME = canonicalDid('a'.repeat(32));

const signal = (type: InboundCallSignal['type']): InboundCallSignal => ({
  ...{ type, peerDid: didNamed('b'), fromSelf: false },
  signal: { meetingId: 'm', ts: 1 },
});

test('a signal waits until somebody is there for its kind', async () => {
  const kv = { get: async () => null, set: async () => {} };
  const ingress = createCallEventIngress({ terminals: createCallTerminalStore({ kv }) });
  const { takeSignal, ...handlers } = createCallSignalIntake(ingress);
  const take = (ref: string, type: InboundCallSignal['type']) =>
    takeSignal(signal(type), { accountDid: ME, ref, source: 'waku', receivedAt: serverTimeNow() });
  const onCall = vi.fn(async () => {});
  const onMeeting = vi.fn(async () => {});

  // Nobody is signed in yet, so this signal is dropped.
  await take('1', 'call.invite');
  await ingress.activateAccount(ME);
  // Without a handler, `take` rejects, so that the message stays in the journal in case the app
  // ends.
  await expect(take('2', 'call.ringing')).rejects.toThrow('not bound yet');
  await expect(take('3', 'call.group_invite')).rejects.toThrow('not bound yet');

  handlers.setCallSignalHandler(onCall);
  await vi.waitFor(() => expect(onCall).toHaveBeenCalledOnce());
  expect(onCall.mock.lastCall).toEqual([{ ...signal('call.ringing'), notificationRef: '2' }]);
  await take('2', 'call.ringing');
  expect(onCall).toHaveBeenCalledOnce();

  handlers.setMeetingDirectHandler(onMeeting);
  await take('4', 'call.group_rekey');
  expect(onMeeting.mock.calls).toMatchObject([
    [{ type: 'call.group_invite', notificationRef: '3' }],
    [{ type: 'call.group_rekey', notificationRef: '4' }],
  ]);

  onCall.mockRejectedValue(new Error('busy'));
  await expect(take('5', 'call.hangup')).rejects.toThrow('busy');
});
