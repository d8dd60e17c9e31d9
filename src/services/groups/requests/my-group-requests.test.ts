import { expect, test, vi } from 'vitest';
import { newGroupId } from '@/services/groups/normal/group-id';
import { hexToB64 } from '@/services/store/bytes';
import { playStores } from '@/services/store/servers-fixture';
import { listMyGroups } from './my-group-requests';

test('the list of an identity’s groups is whole, or it fails', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  const groupIds = [newGroupId(), newGroupId()];
  const pages = groupIds.map((groupId) => ({ normal: [{ groupId: hexToB64(groupId) }] }));
  let asked = 0;
  let isEndless = false;
  const { session } = playStores(() => {
    asked += 1;
    const nextCursor = isEndless || asked < pages.length ? `${asked}` : '';
    return { ...pages[asked - 1], nextCursor };
  });
  expect(await listMyGroups(session.did)).toMatchObject(groupIds.map((groupId) => ({ groupId })));
  isEndless = true;
  await expect(listMyGroups(session.did)).rejects.toThrow('ERR_INCOMPLETE_GROUP_LIST');
});
