import { expect, test, vi } from 'vitest';
import { createGroupAvatars } from './group-avatars';

const [GROUP, NEW_GROUP] = ['a', 'b'] as const;

test('picks belong to their identity, and outlive the app', async () => {
  const stored = { [GROUP]: 'builtin:1', [NEW_GROUP]: 'file:///cache/ImagePicker/1.jpg' };
  const kv = new Map<string, unknown>([['group-avatars.me', stored]]);
  const groups = createGroupAvatars({
    kvGet: async (key) => kv.get(key) ?? null,
    kvSet: async (key, value) => void kv.set(key, value),
    kvRemove: async (key) => void kv.delete(key),
  });
  groups.loadGroupAvatarsForDid('me');
  await vi.waitFor(() => expect(groups.getLocalAvatar(GROUP)).toBe('builtin:1'));
  // The picked photo was in a temporary folder, which the phone has emptied.
  expect(groups.getLocalAvatar(NEW_GROUP)).toBeNull();
  groups.setGroupAvatar(NEW_GROUP, 'new');
  groups.setGroupAvatar(GROUP, null);
  await vi.waitFor(() => expect(kv.get('group-avatars.me')).toEqual({ [NEW_GROUP]: 'new' }));

  groups.loadGroupAvatarsForDid('me');
  groups.loadGroupAvatarsForDid('other');
  await Promise.resolve();
  expect(groups.getLocalAvatar(NEW_GROUP)).toBeNull();
  groups.clearGroupAvatarsForDid('me');
  await vi.waitFor(() => expect(kv.size).toBe(0));
});
