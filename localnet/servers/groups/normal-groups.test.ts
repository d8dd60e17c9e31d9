import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalNetwork, startLocalNetwork } from '../../network.ts';
import { base64, registerPhone, type TestPhone } from '../../test-phone.ts';

let network: LocalNetwork;
let ann: TestPhone;
let ben: TestPhone;
let cat: TestPhone;

beforeAll(async () => {
  network = await startLocalNetwork();
  ann = await registerPhone(network, 'ann@example.com');
  ben = await registerPhone(network, 'ben@example.com');
  cat = await registerPhone(network, 'cat@example.com');
});
afterAll(() => network.stop());

const SOMEBODY = base64(new Uint8Array(16).fill(9));

/** Creates a group of Ann's, with an invite. */
async function startGroup(initialMembers: string[] = []) {
  const groupId = base64(randomBytes(16));
  const group = { groupId, ownerDid: ann.did, name: 'Walks', memberCap: 3, avatarUrl: 'media/a' };
  const type = 'GROUP_TYPE_NORMAL' as const;
  await ann.ask('/v1/groups/create', { group: { ...group, type }, initialMembers });
  await ann.ask('/v1/groups/invite/put', { token: { groupId, ver: 1 } });
  const update = (member: { did: string }, op: 'ADD' | 'REMOVE', timestamp?: string) =>
    ann.ask(
      '/v1/groups/members/update',
      { groupId, memberDid: member.did, op: `MEMBERSHIP_OP_${op}` },
      timestamp,
    );
  return {
    groupId,
    add: (member: { did: string }) => update(member, 'ADD'),
    remove: (member: TestPhone, timestamp?: string) => update(member, 'REMOVE', timestamp),
    rekey: (keyEpoch: number, timestamp?: string) =>
      ann.ask(
        '/v1/groups/members/update',
        { groupId, op: 'MEMBERSHIP_OP_REKEY', keyEpoch },
        timestamp,
      ),
    join: (member: TestPhone, ver = 1) =>
      member.ask('/v1/groups/join', { groupId, inviteToken: { groupId, ver } }),
    describe: (description: object) =>
      ann.ask('/v1/groups/update', { groupId, confirmJoin: false, ...description }),
    dissolve: () => ann.ask('/v1/groups/dissolve', { groupId }),
    get: async () => (await cat.ask('/v1/groups/get', { groupId })).group,
    roster: (member = ann) => member.ask('/v1/groups/members/list', { groupId }),
  };
}
type TestGroup = Awaited<ReturnType<typeof startGroup>>;

test('everybody who comes or is removed changes the key, but nobody who leaves', async () => {
  const group = await startGroup([ben.did, ben.did]);
  const { groupId } = group;
  expect((await group.roster()).members).toHaveLength(2);
  expect(await group.get()).toMatchObject({ keyEpoch: '1' });
  expect(await group.join(cat)).toMatchObject({
    membership: { joinedEpoch: '2', source: 'invite-v2', status: 'MEMBER_STATUS_ACTIVE' },
  });
  expect(await group.join(cat)).toMatchObject({ membership: { joinedEpoch: '2' } });
  await cat.ask('/v1/groups/leave', { groupId });
  expect(await group.get()).toMatchObject({ keyEpoch: '2' });
  expect(await group.remove(ben)).toEqual({ updatedEpoch: '3' });
  expect(await group.rekey(3)).toEqual({ updatedEpoch: '4' });
  expect(await group.add(ben)).toEqual({ updatedEpoch: '5' });

  const { members, membersRevision } = await group.roster(ben);
  expect(membersRevision).toBe('5');
  const rows = members.map((each) => [
    each.memberDid,
    [each.joinedEpoch, each.source, each.status],
  ]);
  expect(Object.fromEntries(rows)).toEqual({
    [ann.did]: ['1', 'create', 'MEMBER_STATUS_ACTIVE'],
    [ben.did]: ['5', 'owner-add', 'MEMBER_STATUS_ACTIVE'],
    [cat.did]: ['2', 'invite-v2', 'MEMBER_STATUS_LEFT'],
  });
});

test.each<[string, (group: TestGroup, time: string) => Promise<object>]>([
  ['a removal', ({ remove }, time) => remove(ben, time)],
  ['a new key', ({ rekey }, time) => rekey(1, time)],
])('%s whose answer was lost is not done twice', async (_, send) => {
  const group = await startGroup([ben.did]);
  const time = String(Date.now());
  expect(await send(group, time)).toEqual({ updatedEpoch: '2' });
  await group.add(cat);
  expect(await send(group, time)).toEqual({ updatedEpoch: '2' });
  expect(await group.get()).toMatchObject({ keyEpoch: '3' });
});

test.each<[string, string, (group: TestGroup) => Promise<object>]>([
  ['a key made from an old epoch', 'ERR_EPOCH_CHANGED', ({ rekey }) => rekey(0)],
  ['a text from before another', 'ERR_STALE_VERSION', ({ describe }) => describe({ name: '' })],
  ['a fourth member', 'ERR_GROUP_FULL', ({ add }) => add(cat).then(() => add({ did: SOMEBODY }))],
  ['the roster for a stranger', 'ERR_NOT_MEMBER', ({ roster }) => roster(cat)],
  ['an old invite', 'ERR_INVITE_INVALID', ({ join }) => join(cat, 0)],
  [
    'an invite that ran out',
    'ERR_INVITE_INVALID',
    async ({ groupId, join }) => {
      const change = { groupId, expectedVer: 1, expectedRevision: '0', expiry: '1' };
      const { state } = await ann.ask('/v1/groups/invite/expiry/update', change);
      expect(state).toEqual({ ver: 1, found: true, expiry: '1', revision: '1' });
      return join(cat);
    },
  ],
  [
    'everybody once it is dissolved',
    'ERR_GROUP_DISSOLVED',
    ({ dissolve, join }) => dissolve().then(() => join(cat)),
  ],
  [
    'a member who mutes the others',
    'ERR_NOT_OWNER',
    ({ groupId }) => ben.ask('/v1/groups/mute/set', { groupId, until: '9' }),
  ],
  [
    'another owner',
    'ERR_GROUP_EXISTS',
    ({ groupId }) => {
      const group = { groupId, ownerDid: ben.did, name: 'Mine', memberCap: 3 };
      const type = 'GROUP_TYPE_NORMAL' as const;
      return ben.ask('/v1/groups/create', { group: { ...group, type }, initialMembers: [] });
    },
  ],
])('refuses %s', async (_, code, send) => {
  const group = await startGroup([ben.did]);
  expect(await send(group)).toMatchObject({ error: { code } });
});

test('with approval, the owner decides once about each application', async () => {
  const group = await startGroup();
  const { groupId } = group;
  await group.describe({ confirmJoin: true, metaVersion: '2' });
  expect(await group.join(ben)).toMatchObject({ error: { code: 'ERR_NEEDS_APPROVAL' } });

  const application = { groupId, applicantDid: ben.did, source: 'invite' as const, memo: 'Hi' };
  await ben.ask('/v1/groups/apply', { application, inviteVer: 1 });
  const list = () => ann.ask('/v1/groups/apply/list', { groupId });
  expect(await list()).toMatchObject({ applications: [{ ...application, status: 'PENDING' }] });
  const decide = (approve: boolean) =>
    ann.ask('/v1/groups/apply/resolve', { groupId, applicantDid: ben.did, approve });
  expect(await decide(true)).toEqual({});
  expect(await decide(false)).toHaveProperty('error');
  expect(await list()).toMatchObject({ applications: [{ status: 'APPROVED' }] });
  expect(await ben.ask('/v1/groups/members/get', { groupId, memberDid: ben.did })).toMatchObject({
    found: true,
    membership: { joinedEpoch: '2', source: 'apply-v2' },
  });
});

test('gives back what the owner wrote and whom they muted', async () => {
  const group = await startGroup([ben.did]);
  const { groupId } = group;
  const [until, member] = ['253402214400000', ben.did];
  await ann.ask('/v1/groups/mute/set', { groupId, until });
  await ann.ask('/v1/groups/mute/set', { groupId, until, member });
  expect((await group.roster()).members).toContainEqual(
    expect.objectContaining({ memberDid: ben.did, muteUntil: until }),
  );
  await group.describe({ descriptionEnc: 'AQ==', metaVersion: '2' });
  expect(await group.get()).toMatchObject({
    ...{ name: 'Walks', avatarUrl: 'media/a', descriptionEnc: 'AQ==' },
    ...{ metaVersion: '2', muteAllUntil: until },
  });
  await group.describe({ name: 'Hikes', avatarUrl: '', metaVersion: '3' });
  const described = await group.get();
  expect(described).toMatchObject({ name: 'Hikes', avatarUrl: '' });
  expect(described).not.toHaveProperty('descriptionEnc');
});

test('the list of own groups keeps what a late device would undo', async () => {
  const ownerDid = ann.did;
  const groupId = base64(randomBytes(16));
  const put = (rest = {}) =>
    ann.ask('/v1/my-groups/upsert', {
      normal: { ownerDid, groupId, role: 'MEMBER_ROLE_OWNER', ...rest },
    });
  const remove = (expectRev: string) =>
    ann.ask('/v1/my-groups/delete', {
      ...{ ownerDid, groupId, groupType: 'GROUP_TYPE_NORMAL', expectRev },
    });
  const list = () => ann.ask('/v1/my-groups/list', { ownerDid });

  await put({ joinedAt: '7' });
  const [signPub, boxPub] = [base64(randomBytes(32)), base64(randomBytes(32))];
  const privacy = { ownerDid, groupId, signPub, boxPub, joinedAt: '8', myGkEnc: 'AQ==' };
  await ann.ask('/v1/my-groups/upsert', { privacy });
  await put();
  expect(await list()).toMatchObject({
    normal: [{ joinedAt: '7', rev: '3' }],
    privacy: [{ ...privacy, rev: '2' }],
  });
  expect(await remove('1')).toEqual({ deleted: false });
  expect(await remove('3')).toEqual({ deleted: true });
  await put();
  expect(await list()).toMatchObject({ normal: [{ rev: '4' }], privacy: [{}] });
});
