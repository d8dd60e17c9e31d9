import { expect, test, vi } from 'vitest';
import { createGroupAvatars } from './group-avatars';

const [GROUP, NEW_GROUP] = ['a', 'b'] as const;

test('picks belong to their identity, and outlive the app', async () => {
  const kv = new Map<string, unknown>([['group-avatars.me', { [GROUP]: 'old' }]]);
  const groups = createGroupAvatars({
    kvGet: async (key) => kv.get(key) ?? null,
    kvSet: async (key, value) => void kv.set(key, value),
    kvRemove: async (key) => void kv.delete(key),
  });
  groups.loadGroupAvatarsForDid('me');
  groups.setGroupAvatar(NEW_GROUP, 'new');
  await vi.waitFor(() => expect(groups.getLocalAvatar(GROUP)).toBe('old'));
  groups.setGroupAvatar(GROUP, null);
  await vi.waitFor(() => expect(kv.get('group-avatars.me')).toEqual({ [NEW_GROUP]: 'new' }));

  groups.loadGroupAvatarsForDid('me');
  groups.loadGroupAvatarsForDid('other');
  await Promise.resolve();
  expect(groups.getLocalAvatar(NEW_GROUP)).toBeNull();
  groups.clearGroupAvatarsForDid('me');
  await vi.waitFor(() => expect(kv.size).toBe(0));
});
