import { expect } from 'vitest';
import { test } from '../kit.ts';
import { join } from './person.ts';

test('people come into groups of both kinds, and go again', async ({ startPhone }) => {
  const [ann, ben, cat] = await join(startPhone, 'ann', 'ben', 'cat');
  const walks = await ann.phone.makeGroup('Walks', [ben.did]);
  const invite = await ann.phone.inviteTo(walks);
  expect(await cat.phone.joinGroup(invite)).toBe(walks);
  const all = [ann.did, ben.did, cat.did].sort();
  expect((await ann.phone.groupMembers(walks)).sort()).toEqual(all);
  await cat.phone.leaveGroup(walks);
  expect(await ann.phone.groupMembers(walks)).toHaveLength(2);

  await ann.phone.describeGroup(walks, { name: 'Hikes', confirmJoin: true });
  await cat.phone.applyToGroup(walks, 1);
  expect(await ann.phone.groupApplications(walks)).toMatchObject([{ applicantDid: cat.did }]);
  await ann.phone.letIntoGroup(walks, cat.did);
  expect((await ann.phone.groupMembers(walks)).sort()).toEqual(all);

  const masks = await ann.phone.makePrivateGroup('Masks');
  const link = await ann.phone.inviteTo(masks);
  await ben.phone.joinGroup(link);
  await cat.phone.joinGroup(link);
  expect(await ben.phone.groupMembers(masks)).toHaveLength(3);
  await cat.phone.leaveGroup(masks);
  expect(await ben.phone.groupMembers(masks)).toHaveLength(2);
  expect((await cat.phone.myGroups()).map(({ groupId }) => groupId)).not.toContain(masks);
  await ann.phone.dissolveGroup(masks);
  await expect(cat.phone.joinGroup(link)).rejects.toMatchObject({ code: 'ERR_GROUP_DISSOLVED' });
});
