import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createGroupInviteState, effectiveInviteExpiry } from './group-invite-state';

const ANN = canonicalDid('a'.repeat(32));
const state = (ver: number, revision: string, more = {}) => ({
  ...{ ver, revision, found: true, expiry: 0, ...more },
});

test('an answer that was overtaken changes nothing', () => {
  const invites = createGroupInviteState();
  const changed = vi.fn();
  invites.subscribe(changed);
  invites.setGroupInviteExpiry(ANN, 'g', state(4, '9', { originalExpiry: 5 }));
  invites.setGroupInviteExpiry(ANN, 'g', state(3, '99'));
  invites.setGroupInviteExpiry(ANN, 'g', state(4, '8'));
  invites.setGroupInviteExpiry(ANN, 'g', state(4, '9'));
  expect(changed).toHaveBeenCalledOnce();
  invites.setGroupInviteExpiry(
    canonicalDid(ANN.toUpperCase()),
    'g',
    state(4, '10', { found: false }),
  );

  const held = invites.getGroupInviteExpiry(ANN, 'g', 4);
  expect(held).toMatchObject({ revision: '10', originalExpiry: 5 });
  expect(held && effectiveInviteExpiry(held)).toBe(5);
  invites.clearGroupInviteExpiry(ANN, 'g', 3);
  expect(invites.heldInviteExpiry(ANN, 'g')).toBe(held);
  invites.clearGroupInviteExpiry(ANN, 'g');
  expect(invites.heldInviteExpiry(ANN, 'g')).toBeUndefined();
});
