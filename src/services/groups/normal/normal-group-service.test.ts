import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { NORMAL_GROUP_LEFT } from '@/services/groups/privacy/privacy-leave';
import { startPhone } from '../../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../../localnet/network';
import { base64, registerPhone, type TestPhone } from '../../../../localnet/test-phone';
import { newGroupId } from './group-id';

// In this file, Ann's phone runs the app's services. Ben and Cat only send plain requests to the
// store, which checks them as a real store would.

const FOREVER = 253402214400000;

/**
 * Stands for fetching a group's last messages. Its results tell whether the group was still on the
 * phone at that time.
 */
const readToEnd = vi.fn(async (groupId: string) => !!ann.groups.getMyGroup(groupId));
vi.mock('@/services/relay/relay-service', () => ({ relayService: { readToEnd } }));

let network: LocalNetwork;
let ann: Awaited<ReturnType<typeof signIn>>;
let ben: TestPhone;
let cat: TestPhone;

beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  ben = await registerPhone(network, 'ben@example.com');
  cat = await registerPhone(network, 'cat@example.com');
  ann = await signIn('ann@example.com');
});
afterAll(() => network.stop());

async function signIn(address: string) {
  const phone = await startPhone(network.config);
  const did = await phone.enter(address);
  const chats = await import('@/state/chats');
  const groups = await import('@/state/groups');
  chats.login('google', did);
  await vi.waitFor(async () => expect(await chats.waitForLocalAccountData(did)).toBe(true));
  return {
    ...{ did, chats, groups },
    invites: await import('@/services/groups/requests/group-invite-requests'),
    requests: await import('@/services/groups/requests/group-requests'),
    keys: await import('@/services/groups/keys/group-keyring'),
    service: await import('./normal-group-service'),
    ...(await import('@/services/groups/privacy/privacy-group-service')),
  };
}

const conversationOf = (groupId: string) =>
  ann.chats.getConversations().find((conversation) => conversation.groupId === groupId);

const linesOf = (groupId: string) => conversationOf(groupId)?.messages.map(({ text }) => text);

const held = async (groupId: string) => ({
  isHere: !!ann.groups.getMyGroup(groupId),
  hasChat: !!conversationOf(groupId),
  keys: (await ann.keys.heldGroupKeys(ann.did, groupId)).length,
});

/** Creates a group that Ann owns. */
async function aGroup(...members: TestPhone[]): Promise<string> {
  const memberDids = members.map(({ didText }) => didText);
  const group = { ownerDid: ann.did, memberDids, name: 'Climbers' };
  const { groupId } = await ann.service.createGroup(group);
  ann.chats.addGroupConversation(groupId, group.name);
  return groupId;
}

/** Creates a group that Ben owns, and the group's first invite. */
async function bensGroup(confirmJoin = false): Promise<{ groupId: string; wire: string }> {
  const groupId = newGroupId();
  const wire = base64(groupId);
  const about = { ownerDid: ben.did, name: 'Hikers', memberCap: 500, confirmJoin };
  const group = { groupId: wire, type: 'GROUP_TYPE_NORMAL' as const, ...about };
  await ben.ask('/v1/groups/create', { group, initialMembers: [] });
  await ben.ask('/v1/groups/invite/put', { token: { groupId: wire, ver: 1 } });
  return { groupId, wire };
}

/** Ann joins a group of Ben's. Usually that was some time ago. */
async function annJoins(joinedAt = 1) {
  const group = await bensGroup();
  await ann.service.joinGroupByInvite(group.groupId, 1);
  ann.groups.upsertMyGroup({ groupId: group.groupId, role: 'member', joinedAt });
  await ann.keys.putGroupKey(ann.did, group.groupId, 1, new Uint8Array(32));
  return group;
}

/** Calls `callBack` between the store's work on a request to `path` and its answer. */
async function beforeAnswers<T>(
  path: string,
  callBack: () => void,
  work: () => Promise<T>,
): Promise<T> {
  const reach = globalThis.fetch;
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const answer = await reach(...request);
    if (String(request[0]).includes(path)) callBack();
    return answer;
  });
  return work().finally(() => vi.stubGlobal('fetch', reach));
}

const withoutAnswers = <T>(path: string, work: () => Promise<T>): Promise<T> =>
  beforeAnswers(
    path,
    () => {
      throw new TypeError('offline');
    },
    work,
  );

const codeOf = (work: Promise<unknown>): Promise<unknown> =>
  work.then(
    () => 'none',
    ({ code }) => code,
  );

test('of several newcomers those count who were added before a failure', async () => {
  const groupId = await aGroup();
  let answers = 0;
  const loseSecond = () => {
    answers += 1;
    if (answers > 1) throw new TypeError('offline');
  };
  const add = () => ann.service.addGroupMembers(groupId, [ben.didText, cat.didText]);
  expect(await beforeAnswers('/members/update', loseSecond, add)).toEqual({
    added: [{ did: ben.didText, epoch: 2 }],
    announcement: expect.not.stringContaining('、'),
    failure: expect.objectContaining({ code: 'ERR_NETWORK' }),
  });
});

test('the owner adds, mutes and removes members, and the group hears of it', async () => {
  const { service, groups } = ann;
  const groupId = await aGroup(ben);
  const memberOf = ({ didText }: TestPhone) =>
    groups.getGroupMembers(groupId).find(({ memberRef }) => memberRef === didText);
  const label = `${cat.didText.slice(7, 10)}…${cat.didText.slice(-3)}`;
  expect(await service.addGroupMembers(groupId, [cat.didText])).toEqual({
    added: [{ did: cat.didText, epoch: 2 }],
    announcement: `群主添加了 ${label}`,
  });
  await service.setGroupMuteMember(groupId, cat.didText, FOREVER);
  await service.setGroupMuteAll(groupId, FOREVER);
  const verdict = await service.refreshGroupState(groupId, ann.did);
  expect(verdict).toEqual({ verdict: 'member', name: 'Climbers' });
  expect(memberOf(cat)).toMatchObject({ joinedEpoch: 2, muteUntil: FOREVER });
  expect(groups.getMuteAllUntil(groupId)).toBe(FOREVER);
  const lift = () => groups.setMuteAllUntil(groupId, 0);
  const refresh = () => service.refreshGroupState(groupId, ann.did);
  await beforeAnswers('/members/list', lift, refresh);
  expect(groups.getMuteAllUntil(groupId)).toBe(0);

  expect(await service.removeGroupMember(groupId, cat.didText)).toBe(3);
  expect(memberOf(cat)).toBeUndefined();
  expect(linesOf(groupId)).toEqual([`群主移除了 ${label}`]);
});

test('a change of the name keeps the rest, and is told once', async () => {
  const { service } = ann;
  const groupId = await aGroup();
  await service.updateGroupMeta(groupId, { confirmJoin: true, announcementEnc: 'c2VhbGVk' });
  await service.updateGroupMeta(groupId, { name: 'Hikers' });
  await service.updateGroupMeta(groupId, { name: 'Hikers', avatarRef: 'builtin:mood-01' });
  expect(linesOf(groupId)).toEqual(['群主把群名改为「Hikers」']);
  expect(await ann.requests.getGroup(groupId)).toMatchObject({
    ...{
      name: 'Hikers',
      avatarRef: 'builtin:mood-01',
      confirmJoin: true,
      announcementEnc: 'c2VhbGVk',
    },
  });
  await service.refreshGroupLook(groupId);
  expect(conversationOf(groupId)?.name).toBe('Hikers');
});

test('a change whose answer got lost has succeeded, and two at once both do', async () => {
  const { service } = ann;
  const groupId = await aGroup();
  let isLost = true;
  const loseFirst = () => {
    if (!isLost) return;
    isLost = false;
    throw new TypeError('offline');
  };
  const rename = () => service.updateGroupMeta(groupId, { name: 'Hikers' });
  await beforeAnswers('/groups/update', loseFirst, rename);
  expect(linesOf(groupId)).toEqual(['群主把群名改为「Hikers」']);

  const changes = [{ confirmJoin: true }, { avatarRef: 'builtin:mood-01' }];
  await Promise.all(changes.map((change) => service.updateGroupMeta(groupId, change)));
  expect(await ann.requests.getGroup(groupId)).toMatchObject(Object.assign({}, ...changes));
});

test('an invite gets a new version only from the owner, and only from the version they saw', async () => {
  const { service, did } = ann;
  const groupId = await aGroup();
  expect(await service.ensureInvite(groupId, did)).toBe(1);
  expect(await service.ensureInvite(groupId, did)).toBe(1);
  expect(await service.regenerateInvite(groupId, 1, did)).toBe(2);
  const others = await bensGroup();
  expect([
    await codeOf(service.regenerateInvite(groupId, 1, did)),
    await codeOf(service.regenerateInvite(others.groupId, 1, did)),
    await codeOf(service.ensureInvite(newGroupId(), did)),
    await codeOf(service.ensureInvite(groupId, did, AbortSignal.abort())),
  ]).toEqual(['ERR_INVITE_VERSION_CHANGED', 'ERR_NOT_OWNER', 'ERR_NOT_FOUND', 'ERR_CANCELLED']);
});

test('the owner decides who comes in', async () => {
  const { service } = ann;
  const groupId = await aGroup();
  await service.updateGroupMeta(groupId, { confirmJoin: true });
  const inviteVer = await service.ensureInvite(groupId, ann.did);
  for (const { ask, did: applicantDid } of [ben, cat]) {
    const application = { groupId: base64(groupId), applicantDid, source: 'invite' as const };
    await ask('/v1/groups/apply', { application, inviteVer });
  }
  const applicants = async () =>
    (await service.listGroupApplications(groupId)).map(({ applicantDid }) => applicantDid);
  expect((await applicants()).sort()).toEqual([ben.didText, cat.didText].sort());
  const declined = await service.resolveGroupApplication(groupId, ben.didText, false);
  const { announcement } = await service.resolveGroupApplication(groupId, cat.didText, true);
  expect([declined.announcement, announcement]).toEqual([
    null,
    expect.stringMatching('加入了群组'),
  ]);
  expect(await applicants()).toEqual([]);
  expect(ann.groups.getGroupMembers(groupId).map(({ memberRef }) => memberRef)).toEqual([
    ...[ann.did, cat.didText],
  ]);
});

test('an accepted application is told once the key is there', async () => {
  const { service, did, keys } = ann;
  const { submitInviteApplication } = await import('@/state/invite-cards');
  const { groupId, wire } = await bensGroup(true);
  const apply = () => service.applyToJoin(groupId, 1);
  await submitInviteApplication(did, groupId, undefined, apply);
  const decision = { groupId: wire, applicantDid: base64(did.slice(7)), approve: true };
  await ben.ask('/v1/groups/apply/resolve', decision);

  const refresh = () => service.refreshGroupState(groupId, did);
  expect((await refresh()).verdict).toBe('member');
  await keys.putGroupKey(did, groupId, 2, new Uint8Array(32));
  expect(linesOf(groupId)).toBeUndefined();
  await refresh();
  await vi.waitFor(() => expect(linesOf(groupId)).toEqual(['你加入了群聊']));
  await service.confirmInviteApplication(did, groupId, '');
  expect(linesOf(groupId)).toHaveLength(1);
});

test('whoever joined stays a member when the rest of the joining fails', async () => {
  const { groupId } = await bensGroup();
  const join = () => ann.service.joinGroupByInvite(groupId, 1);
  expect((await withoutAnswers('/groups/get', join)).ownerDid).toBeUndefined();
  expect(linesOf(groupId)).toEqual(['你加入了群聊']);
  expect((await join()).ownerDid).toBe(ben.didText);
  expect((await ann.service.refreshGroupState(groupId, ann.did)).verdict).toBe('member');
});

test('a server of the store that is behind takes no newcomer out of the group', async () => {
  const { groupId } = await annJoins(Date.now());
  const isOther = (member: object) => !JSON.stringify(member).includes(base64(ann.did.slice(7)));
  const end = network.lie('/groups/members/list', ({ members = [], ...reply }) => ({
    ...reply,
    members: (members as object[]).filter(isOther),
  }));
  const verdict = async () => (await ann.service.refreshGroupState(groupId, ann.did)).verdict;
  expect(await verdict()).toBe('unknown');
  end();
  expect(await verdict()).toBe('member');

  let isBehind = true;
  const reach = globalThis.fetch;
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const path = String(request[0]);
    if (path.endsWith('/groups/members/list')) {
      return Response.json({ error: { code: 'ERR_NOT_MEMBER' } }, { status: 403 });
    }
    if (!isBehind || !path.endsWith('/groups/members/check')) return reach(...request);
    isBehind = false;
    return Response.json({ isMember: false, status: 'MEMBER_STATUS_REMOVED' });
  });
  expect(await verdict().finally(() => vi.stubGlobal('fetch', reach))).toBe('unknown');
  expect(isBehind).toBe(false);
});

test('a group whose chat was deleted is in the list again for whoever joins it anew', async () => {
  const { groupId } = await annJoins();
  const { isConvVisible, setDeleted } = await import('@/state/conv-prefs');
  const session = ann.chats.conversationSessionId(conversationOf(groupId)?.id ?? '') ?? '';
  setDeleted(session, true);
  await ann.service.joinGroupByInvite(groupId, 1);
  expect(isConvVisible(session)).toBe(true);
});

test('whoever tries the invite to their own group stays its owner', async () => {
  const groupId = await aGroup();
  await ann.invites.putInviteToken(groupId, 1);
  expect((await ann.service.joinGroupByInvite(groupId, 1)).role).toBe('owner');
  expect(ann.groups.getMyGroup(groupId)?.role).toBe('owner');
  ann.groups.removeMyGroup(groupId);
  await ann.service.joinGroupByInvite(groupId, 1);
  expect(ann.groups.getMyGroup(groupId)?.role).toBe('owner');
  ann.groups.upsertMyGroup({ groupId, role: 'member', joinedAt: 1 });
  await ann.service.refreshGroupState(groupId, ann.did);
  expect(ann.groups.getMyGroup(groupId)).toMatchObject({ role: 'owner', joinedAt: 1 });
});

test('whoever joins again while their removal is taken over stays', async () => {
  const { groupId, wire } = await annJoins();
  const memberDid = base64(ann.did.slice(7));
  const removal = { groupId: wire, memberDid, op: 'MEMBERSHIP_OP_REMOVE' as const };
  await ben.ask('/v1/groups/members/update', removal);
  readToEnd.mockImplementationOnce(async () => !!(await ann.service.joinGroupByInvite(groupId, 1)));
  await ann.service.refreshGroupState(groupId, ann.did);
  await vi.waitFor(() => expect(linesOf(groupId)).toHaveLength(2));
  await new Promise((resolve) => setTimeout(resolve));
  expect(ann.groups.getMyGroup(groupId)).toBeDefined();
});

type Held = Awaited<ReturnType<typeof held>>;

test.each<[string, (group: { groupId: string; wire: string }) => Promise<unknown>, Held]>([
  [
    'who leaves keeps nothing, though the answer got lost',
    ({ groupId }) =>
      withoutAnswers('/groups/leave', () => ann.service.leaveGroup(groupId, ann.did)),
    { isHere: false, hasChat: false, keys: 0 },
  ],
  [
    'whom a store says to have left keeps messages and keys',
    async ({ groupId }) => {
      await ann.requests.leaveGroup(groupId, ann.did);
      return ann.service.refreshGroupState(groupId, ann.did);
    },
    { isHere: false, hasChat: true, keys: 1 },
  ],
  [
    'who left on another device keeps nothing',
    async ({ groupId }) => {
      await ann.applyPrivacyLeave(ann.did, groupId, NORMAL_GROUP_LEFT);
      expect(ann.groups.getMyGroup(groupId)).toBeDefined();
      await ann.requests.leaveGroup(groupId, ann.did);
      await ann.applyPrivacyLeave(ann.did, groupId, NORMAL_GROUP_LEFT);
    },
    { isHere: false, hasChat: false, keys: 0 },
  ],
  [
    'who was removed does too',
    async ({ groupId, wire }) => {
      const memberDid = base64(ann.did.slice(7));
      const removal = { groupId: wire, memberDid, op: 'MEMBERSHIP_OP_REMOVE' as const };
      await ben.ask('/v1/groups/members/update', removal);
      return ann.service.refreshGroupState(groupId, ann.did);
    },
    { isHere: false, hasChat: true, keys: 1 },
  ],
  [
    'so does who was in a group that is dissolved',
    async ({ groupId, wire }) => {
      await ben.ask('/v1/groups/dissolve', { groupId: wire });
      await ann.service.refreshGroupState(groupId, ann.did);
      expect(ann.groups.isGroupDissolved(groupId)).toBe(true);
    },
    { isHere: false, hasChat: true, keys: 1 },
  ],
  [
    'who can ask nobody loses nothing',
    ({ groupId }) =>
      withoutAnswers('/', async () => {
        const { verdict } = await ann.service.refreshGroupState(groupId, ann.did);
        expect(verdict).toBe('unknown');
        expect(await codeOf(ann.service.leaveGroup(groupId, ann.did))).toBe('ERR_NETWORK');
      }),
    { isHere: true, hasChat: true, keys: 1 },
  ],
])('%s', async (_, end, left) => {
  readToEnd.mockClear();
  const group = await annJoins();
  await end(group);
  await vi.waitFor(async () => expect(await held(group.groupId)).toEqual(left));
  const isLost = !left.isHere && left.hasChat;
  expect(readToEnd.mock.settledResults.map(({ value }) => value)).toEqual(isLost ? [true] : []);
});

test('a creation whose answer got lost goes on with the same key', async () => {
  const { service, did, keys } = ann;
  const group = { groupId: newGroupId(), ownerDid: did, memberDids: [did, ben.didText], name: 'G' };
  const create = () => service.createGroup(group);
  expect(await codeOf(withoutAnswers('/groups/create', create))).toBe('ERR_NETWORK');
  expect(ann.groups.getMyGroup(group.groupId)).toBeUndefined();
  const key = await keys.getGroupKey(did, group.groupId, 0);
  await create();
  expect(await keys.getGroupKey(did, group.groupId, 0)).toEqual(key);
  expect(ann.groups.getGroupMembers(group.groupId)).toHaveLength(2);
});

test('the owner says when an invite ends, from the state that they saw', async () => {
  const { did, invites } = ann;
  const groupId = await aGroup();
  const ver = await ann.service.ensureInvite(groupId, did);
  const before = await invites.getInviteExpiry(groupId, did);
  const update = () => invites.updateInviteExpiry(groupId, ver, before.revision, FOREVER, did);
  expect(await update()).toEqual({ ver, found: true, expiry: FOREVER, revision: '1' });
  expect(await codeOf(update())).toBe('ERR_INVITE_CONFLICT');
  expect(await invites.getInviteToken(groupId, ver)).toEqual({ ver, valid: true, expiry: FOREVER });
  expect(await codeOf(invites.getInviteExpiry(groupId, ben.didText))).toBe('ERR_IDENTITY_CHANGED');
});

test('another identity that signs in meanwhile keeps its groups', async () => {
  const { groupId } = await annJoins();
  const { service, did } = ann;
  expect(await codeOf(service.leaveGroup(groupId, ben.didText))).toBe('ERR_STALE_SESSION');
  const leaving = codeOf(service.leaveGroup(groupId, did));
  (await import('@/state/identity-context')).identityContext.emitAuth();
  expect(await leaving).toBe('ERR_STALE_SESSION');
  expect(await held(groupId)).toEqual({ isHere: true, hasChat: true, keys: 1 });
});

test.each<[string, string, (own: string, others: string) => Promise<unknown>]>([
  ['a join', '/groups/join', (_, groupId) => ann.service.joinGroupByInvite(groupId, 1)],
  ['a join that nears its end', '/groups/get', (_, id) => ann.service.joinGroupByInvite(id, 1)],
  ['an addition', '/members/update', (id) => ann.service.addGroupMembers(id, [cat.didText])],
  ['a removal', '/members/update', (id) => ann.service.removeGroupMember(id, ben.didText)],
])('%s never shows with another identity that signs in meanwhile', async (_, path, act) => {
  const [own, others] = [await aGroup(ben), (await bensGroup()).groupId];
  const { identityContext } = await import('@/state/identity-context');
  const auth = identityContext.auth();
  const shown = () => [ann.groups.getGroupMembers(own), linesOf(own), conversationOf(others)];
  const before = shown();
  const signInBen = () => identityContext.assignAuth({ ...auth, did: ben.didText });
  const code = await codeOf(beforeAnswers(path, signInBen, () => act(own, others)));
  identityContext.assignAuth(auth);
  expect(code).toBe('ERR_STALE_SESSION');
  expect(shown()).toEqual(before);
});
