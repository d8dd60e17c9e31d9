import { beforeEach, expect, test, vi } from 'vitest';
import { newGroupId } from '@/services/groups/normal/group-id';
import { hexToB64 } from '@/services/store/bytes';
import { playStores } from '@/services/store/servers-fixture';
import { getGroup } from './group-requests';
import { cachedGroupMembers, listMembers } from './group-roster';
import { parseMembersRevision } from './group-wire';

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

const member = (digits: string, more = {}) => ({
  ...{ memberDid: hexToB64(digits.repeat(16)), role: 'MEMBER_ROLE_MEMBER', joinedEpoch: '2' },
  ...{ status: 'MEMBER_STATUS_ACTIVE', muteUntil: '0', ...more },
});

/** The store answers each request with the next of these pages. */
function setUp(...pages: object[]) {
  const { session } = playStores(() => pages.shift() ?? {});
  const groupId = newGroupId();
  return { groupId, read: () => listMembers(groupId), did: session.did };
}

test('while nothing changes it is the same list, until somebody may speak again', async () => {
  vi.useFakeTimers({ now: 1000 });
  const muted = { membersRevision: '07', members: [member('aa', { muteUntil: '5000' })] };
  const { read } = setUp(muted, muted, muted);
  const first = await read();
  expect(await read()).toBe(first);
  vi.setSystemTime(5000);
  expect(await read()).not.toBe(first);
  vi.useRealTimers();
});

test('a lie about a member ends with the store’s next answer, even under the same revision', async () => {
  const page = (muteUntil: string) => ({
    membersRevision: '7',
    members: [member('aa', { muteUntil })],
  });
  const { read } = setUp(page(`${2 ** 50}`), page('0'));
  expect(await read()).toMatchObject([{ muteUntil: 2 ** 50 }]);
  expect(await read()).toMatchObject([{ muteUntil: 0 }]);
});

test('a store can speak of no other group than the one that it was asked for', async () => {
  const other = { groupId: hexToB64(newGroupId()) };
  const { groupId, read } = setUp(
    { members: [member('aa', other)] },
    { found: true, group: { ...other, name: 'Climbers', ownerDid: hexToB64('aa'.repeat(16)) } },
  );
  expect(await read()).toMatchObject([{ groupId }]);
  expect(await getGroup(groupId)).toMatchObject({ groupId, name: 'Climbers' });
});

test('a roster of several pages is whole and of one moment, or fails', async () => {
  const page = (membersRevision: string, digits: string, nextCursor?: string) => ({
    ...{ membersRevision, nextCursor, members: [member(digits)] },
  });
  const { groupId, did, read } = setUp(
    ...[page('9', 'aa', 'x'), page('9', 'bb')],
    ...[page('10', 'aa', 'x'), page('11', 'bb')],
    page('8', 'cc'),
    { membersRevision: '12' },
  );
  const refs = ['aa', 'bb'].map((digits) => `did:zq:${digits.repeat(16)}`);
  expect((await read()).map(({ memberRef }) => memberRef)).toEqual(refs);
  await expect(read()).rejects.toThrow('inconsistent paginated revision');
  await expect(read()).rejects.toThrow('stale member revision');
  expect(cachedGroupMembers(groupId, did)).toHaveLength(2);
  expect(await read()).toEqual([]);
  expect(cachedGroupMembers(groupId, did)).toEqual([]);
});

test.each([
  ['007', '7'],
  [`${2n ** 64n - 1n}`, '18446744073709551615'],
  [`${2n ** 64n}`, undefined],
  ['0', undefined],
  [7, undefined],
])('the revision %s is %s', (given, revision) => {
  expect(parseMembersRevision(given)).toBe(revision);
});

test('a list of members that never ends is not asked for without a pause', async () => {
  let requests = 0;
  playStores(() => {
    requests += 1;
    const members = [member('aa'), member('bb')];
    return { membersRevision: '7', members, nextCursor: `${requests}` };
  });
  const groupId = newGroupId();
  for (const _ of [1, 2, 3]) await expect(listMembers(groupId)).rejects.toThrow('incomplete');
  expect(requests).toBe(100);
});
