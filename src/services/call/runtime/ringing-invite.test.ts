import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { callRefLink } from '@/services/call/signals/call-ref-links';
import { InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { createRingingInvite } from './ringing-invite';

const [FIRST, SECOND] = ['ABEiM0RVZneImaq7zN3u_w', 'ABEiM0RVZneImaq7zN3u_g'] as const;

type Kind = Parameters<typeof createRingingInvite>[0]['kind'];

function setUp(kind: Kind) {
  const stored = new Map<string, string>();
  const clock = { now: 0 };
  const start = () =>
    createRingingInvite({
      kind,
      owner: canonicalDid('a'.repeat(32)),
      now: () => clock.now,
      storage: {
        get: async (key) => stored.get(key) ?? null,
        set: async (key, text) => void stored.set(key, text),
        remove: async (key) => void stored.delete(key),
      },
    });
  const inviteTo = (meetingId: string, deadlineMs = 60_000n) => ({
    ...{ type: kind, mediaType: 'video' as const, fromSelf: false },
    ...{ peerDid: canonicalDid('b'.repeat(32)), notificationRef: 'ref' },
    signal: {
      ...{ meetingId, ts: 5, mms: new Uint8Array(32).fill(7) },
      inviteWindow: InviteWindow.fromPartial({ deadlineMs }),
    },
  });
  return { clock, start, inviteTo };
}

test.each<Kind>(['call.invite', 'call.group_invite'])(
  'a ringing "%s" is known after a start, until its deadline or its end',
  async (kind) => {
    const { clock, start, inviteTo } = setUp(kind);
    const ringing = start();
    ringing.keep(inviteTo(FIRST));
    ringing.keep(inviteTo(SECOND));
    ringing.forget(SECOND);
    // The app may end a second time before the invite rings again.
    for (const _ of [1, 2]) expect(await start().restore()).toEqual(inviteTo(FIRST));
    expect(callRefLink('ref')).toBe(FIRST);

    ringing.forget(FIRST);
    expect(await start().restore()).toBeNull();
    // The deadline that the inviter names may be years away.
    ringing.keep(inviteTo(SECOND, 10n ** 12n));
    clock.now = 60_001;
    expect(await start().restore()).toBeNull();
  },
);
