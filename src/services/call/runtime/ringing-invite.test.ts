import { expect, test } from 'vitest';
import { InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { createRingingInvite } from './ringing-invite';

const [FIRST, SECOND] = ['ABEiM0RVZneImaq7zN3u_w', 'ABEiM0RVZneImaq7zN3u_g'] as const;

function setUp() {
  const stored = new Map<string, string>();
  const clock = { now: 0 };
  const start = () =>
    createRingingInvite({
      owner: `did:zq:${'a'.repeat(32)}`,
      mayRing: () => true,
      now: () => clock.now,
      storage: {
        get: async (key) => stored.get(key) ?? null,
        set: async (key, text) => void stored.set(key, text),
        remove: async (key) => void stored.delete(key),
      },
    });
  const inviteTo = (meetingId: string) => ({
    ...{ type: 'call.invite' as const, mediaType: 'video' as const, fromSelf: false },
    ...{ peerDid: `did:zq:${'b'.repeat(32)}`, notificationRef: 'ref' },
    signal: {
      ...{ meetingId, ts: 5, mms: new Uint8Array(32).fill(7) },
      inviteWindow: InviteWindow.fromPartial({ deadlineMs: 60_000n }),
    },
  });
  return { clock, start, inviteTo };
}

test('the call that rings is known after a start, until its deadline or its end', async () => {
  const { clock, start, inviteTo } = setUp();
  const ringing = start();
  ringing.keep(inviteTo(FIRST));
  ringing.keep(inviteTo(SECOND));
  ringing.forget(SECOND);
  expect(await start().take()).toEqual(inviteTo(FIRST));
  expect(await start().take()).toBeNull();

  ringing.forget(FIRST);
  ringing.keep(inviteTo(SECOND));
  clock.now = 60_001;
  expect(await start().take()).toBeNull();
});
