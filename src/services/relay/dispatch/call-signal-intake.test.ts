import { expect, test, vi } from 'vitest';
import { createCallEventIngress } from '@/services/call/signals/call-event-ingress';
import type { InboundCallSignal } from '@/services/call/signals/signaling-client';
import { createCallSignalIntake } from './call-signal-intake';

const ME = `did:zq:${'a'.repeat(32)}`;
const context = { accountDid: ME, ref: `0a10${'d'.repeat(32)}1001`, receivedAt: 0 };

const signal = (type: InboundCallSignal['type']): InboundCallSignal => ({
  ...{ type, peerDid: 'did:zq:b', fromSelf: false },
  signal: { meetingId: 'm', ts: 1 },
});

test('a signal waits until somebody is there for its kind', async () => {
  const ingress = createCallEventIngress();
  const { takeSignal, ...handlers } = createCallSignalIntake(ingress);
  const take = (type: InboundCallSignal['type']) =>
    takeSignal(signal(type), { ...context, source: 'waku' });
  const onCall = vi.fn(async () => {});
  const onMeeting = vi.fn(async () => {});

  // For somebody who isn't signed in any more.
  await take('call.invite');
  ingress.activateAccount(ME);
  await expect(take('call.invite')).rejects.toThrow('not bound yet');

  handlers.setCallSignalHandler(onCall);
  await take('call.invite');
  await expect(take('call.group_invite')).rejects.toThrow('not bound yet');
  handlers.setMeetingDirectHandler(onMeeting);
  await take('call.group_rekey');
  const notificationRef = context.ref;
  expect(onCall.mock.calls).toEqual([[{ ...signal('call.invite'), notificationRef }]]);
  expect(onMeeting.mock.calls).toEqual([[{ ...signal('call.group_rekey'), notificationRef }]]);

  onCall.mockRejectedValue(new Error('busy'));
  await expect(take('call.hangup')).rejects.toThrow('busy');
});
