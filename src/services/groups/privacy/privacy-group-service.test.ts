import { bytesToHex } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { genGk } from '@/services/crypto/social-crypto';
import { startPhone } from '../../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../../localnet/network';
import { buildPrivacyInviteLink } from './create-privacy-group-service';

// The requests are real, and go to a store that checks them.

let network: LocalNetwork;
let ann: TestPhone;
let ben: TestPhone;
const bodies: string[] = [];
/** For the next request to this path, the store does its work, but the answer gets lost. */
let lostAnswer = '';

beforeAll(async () => {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  network = await startLocalNetwork();
  ann = await signIn('ann@example.com');
  ben = await signIn('ben@example.com');
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (...[url, init]: Parameters<typeof fetch>) => {
    if (`${url}`.includes('/v1/privacy-groups/')) bodies.push(`${init?.body}`);
    const answer = await fetch(url, init);
    if (!lostAnswer || !`${url}`.endsWith(lostAnswer)) return answer;
    lostAnswer = '';
    return Response.json({ error: { code: 'ERR_INTERNAL' } }, { status: 500 });
  });
});
afterAll(() => network.stop());

type TestPhone = Awaited<ReturnType<typeof signIn>>;

async function signIn(address: string) {
  const phone = await startPhone(network.config);
  const did = await phone.enter(address);
  const { createPrivacyGroupService } = await import('./create-privacy-group-service');
  const { groupsStore } = await import('@/state/groups');
  const { getGk, getGroupOwnerAnon } = await import('./privacy-gk');
  const { readPrivacyInviteLink } = await import('./privacy-invite-store');
  const requests = await import('@/services/groups/requests/privacy-group-requests');
  const index = await import('@/services/groups/requests/my-privacy-group-requests');

  const auth = { loggedIn: true, did, gen: 1 };
  const names = new Map<string, string>();
  const notifyPrivacyLeave = vi.fn(async (_did: string, _group: string, _stay: string) => {});
  const service = createPrivacyGroupService({
    authSnapshot: () => auth,
    groups: groupsStore,
    chats: {
      addGroupConversation(groupId, name) {
        if (!names.has(groupId)) names.set(groupId, name);
        return groupId;
      },
      conversationIdForGroup: (groupId) => (names.has(groupId) ? groupId : undefined),
      removeConversation: (id) => void names.delete(id),
      updateRemark: (id, name) => void names.set(id, name),
      reviveConv() {},
      appendSystemMessage() {},
    },
    setGroupAvatarRef() {},
    async readToEnd() {},
    notifyPrivacyLeave,
  });
  const session = await phone.devices.loadDeviceSession();
  // Gives each phone's services their own device session. Otherwise they would use that of the
  // phone that was set up last.
  const { configureMessageDeps } = await import('@/core/message-deps');
  configureMessageDeps({ deviceSession: phone.devices });
  return {
    ...{
      did,
      auth,
      session,
      service,
      names,
      groups: groupsStore,
      getGk,
      requests,
      notifyPrivacyLeave,
    },
    ownerOf: (groupId: string) => getGroupOwnerAnon(did, groupId),
    ownIndex: () => index.listMyPrivacyGroups(did),
    async linkOf(groupId: string): Promise<string> {
      const signPub = (await getGk(did, groupId))?.sign.publicKey ?? new Uint8Array();
      const owner = Buffer.from(signPub).toString('hex');
      return (await readPrivacyInviteLink(did, groupId, 1, owner)) ?? '';
    },
  };
}

async function aGroup() {
  const { groupId } = await ann.service.createPrivacyGroup(ann.did, 'Book club');
  const link = await ann.linkOf(groupId);
  return { groupId, link };
}

test('people meet in a group whose store learns nothing about them', async () => {
  bodies.length = 0;
  const { groupId, link } = await aGroup();
  await ben.service.joinPrivacyByInvite(ben.did, link);
  expect(ben.names.get(groupId)).toBe('Book club');
  expect([ann, ben].map(({ groups }) => groups.getMyGroup(groupId)?.role)).toEqual([
    'owner',
    'member',
  ]);

  await ann.service.updatePrivacyGroupMeta(ann.did, groupId, { name: 'Film club' });
  await ben.service.refreshPrivacyGroupState(groupId, ben.did);
  expect(ben.names.get(groupId)).toBe('Film club');

  const sent = bodies.join();
  for (const { did, session } of [ann, ben]) {
    const hex = [did.slice(-32), session?.deviceId ?? '', session?.signerPub ?? ''];
    const base64 = hex.map((text) => Buffer.from(text, 'hex').toString('base64'));
    expect([...hex, ...base64].filter((secret) => sent.includes(secret))).toEqual([]);
  }
});

test('a step whose answer got lost can be taken again', async () => {
  const groupId = 'ab'.repeat(16);
  lostAnswer = '/privacy-groups/create';
  const create = () => ann.service.createPrivacyGroup(ann.did, 'Book club', undefined, groupId);
  await expect(create()).rejects.toThrow();
  expect([ann.names.has(groupId), ann.groups.getMyGroup(groupId)]).toEqual([false, undefined]);
  await create();

  const link = await ann.linkOf(groupId);
  const join = () => ben.service.joinPrivacyByInvite(ben.did, link);
  lostAnswer = '/members/register';
  await expect(join()).rejects.toThrow();
  const identity = await ben.getGk(ben.did, groupId);
  await Promise.all([join(), join()]);
  expect(await ben.getGk(ben.did, groupId)).toEqual(identity);
  expect((await ben.ownIndex()).filter((entry) => entry.groupId === groupId)).toHaveLength(1);

  lostAnswer = '/privacy-groups/leave';
  await ben.service.leavePrivacyGroupFlow(ben.did, groupId);
  expect([ben.names.has(groupId), await ben.getGk(ben.did, groupId)]).toEqual([false, null]);
});

test('nobody becomes the owner by a link with their own key', async () => {
  const { groupId, link } = await aGroup();
  const owner = (await ann.ownerOf(groupId)) ?? '';
  const thief = genGk();
  const join = (text: string) => ben.service.joinPrivacyByInvite(ben.did, text);
  const stolen = link.replace(owner, bytesToHex(thief.sign.publicKey));
  await expect(join(stolen)).rejects.toMatchObject({ code: 'ERR_INVITE_INVALID' });

  const forged = buildPrivacyInviteLink(thief, groupId, 'Book club');
  await expect(join(forged)).rejects.toThrow();
  lostAnswer = '/members/register';
  await expect(join(link)).rejects.toThrow();
  await join(forged);
  expect(await ben.ownerOf(groupId)).toBe(owner);
});

test('a group joined while somebody switches to another identity does not turn up there', async () => {
  const { groupId, link } = await aGroup();
  const join = () => ben.service.joinPrivacyByInvite(ben.did, link);
  const joining = join();
  ben.auth.did = ann.did;
  await expect(joining).rejects.toMatchObject({ code: 'ERR_STALE_SESSION' });
  const isListed = (await ben.ownIndex()).some((entry) => entry.groupId === groupId);
  expect([isListed, ben.groups.getMyGroup(groupId)]).toEqual([false, undefined]);
  ben.auth.did = ben.did;
  await join();
});

test('whoever was removed can come back with a new identity, and keeps the messages', async () => {
  const { groupId, link } = await aGroup();
  await ben.service.joinPrivacyByInvite(ben.did, link);
  const [owner, former] = [await ann.getGk(ann.did, groupId), await ben.getGk(ben.did, groupId)];
  if (!owner || !former) throw new Error('no identity');
  await ann.requests.removePrivacyMember(groupId, former.sign.publicKey, owner);
  expect(await ben.service.amIStillMember(groupId, former)).toBe(false);

  const removeConversation = vi.spyOn(ben.names, 'delete');
  await ben.service.joinPrivacyByInvite(ben.did, link);
  expect(removeConversation).not.toHaveBeenCalled();
  const identity = await ben.getGk(ben.did, groupId);
  expect(identity).not.toEqual(former);
  expect(identity && (await ben.service.amIStillMember(groupId, identity))).toBe(true);
});

test('another device gets the group back, and hears when it is left', async () => {
  const { groupId, link } = await aGroup();
  await ben.service.joinPrivacyByInvite(ben.did, link);
  const { fetch } = globalThis;
  const tablet = await signIn('ben@example.com');
  vi.stubGlobal('fetch', fetch);

  const entries = await tablet.service.restoreMyPrivacyGroups(ben.did);
  const entry = entries?.find((each) => each.groupId === groupId);
  if (!entry) throw new Error('no entry');
  expect(await tablet.service.restorePrivacyKeys(ben.did, entry)).toBe('member');
  expect(await tablet.getGk(ben.did, groupId)).toEqual(await ben.getGk(ben.did, groupId));
  tablet.groups.upsertMyGroup({ groupId, role: 'member', joinedAt: 0 });
  await tablet.service.restoreMyPrivacyGroups(ben.did);

  await ben.service.leavePrivacyGroupFlow(ben.did, groupId);
  await vi.waitFor(() => expect(ben.notifyPrivacyLeave).toHaveBeenCalled());
  const [, , stay = ''] = ben.notifyPrivacyLeave.mock.lastCall ?? [];
  await tablet.service.applyPrivacyLeave(ben.did, groupId, 'f'.repeat(64));
  expect(tablet.names.has(groupId)).toBe(true);
  await tablet.service.applyPrivacyLeave(ben.did, groupId, stay);
  expect(tablet.names.has(groupId)).toBe(false);
});

test('on a new phone, the link leads back to the own place in the group', async () => {
  const { groupId, link } = await aGroup();
  const { fetch } = globalThis;
  const phone = await signIn('ann@example.com');
  vi.stubGlobal('fetch', fetch);
  // As long as the phone can't decrypt Ann's keys, it must not replace them.
  const { loadRemarkPdk, storeRemarkPdk, clearRemarkPdk } = await import(
    '@/services/account/remark-key'
  );
  const dataKey = await loadRemarkPdk(ann.did);
  await clearRemarkPdk(ann.did);
  const join = () => phone.service.joinPrivacyByInvite(ann.did, link);
  await expect(join()).rejects.toThrow('ERR_PRIVACY_IDENTITY_UNAVAILABLE');
  await storeRemarkPdk(ann.did, bytesToHex(dataKey ?? new Uint8Array()));

  await join();
  expect(phone.groups.getMyGroup(groupId)?.role).toBe('owner');
  expect(await phone.getGk(ann.did, groupId)).toEqual(await ann.getGk(ann.did, groupId));
});

test('members keep the messages of a group that was dissolved', async () => {
  const { groupId, link } = await aGroup();
  await ben.service.joinPrivacyByInvite(ben.did, link);
  await ann.service.dissolvePrivacyGroupFlow(ann.did, groupId);
  await ben.service.refreshPrivacyGroupState(groupId, ben.did);
  expect([ben.names.has(groupId), ben.groups.isGroupDissolved(groupId)]).toEqual([true, true]);
  expect(ben.groups.getMyGroup(groupId)).toBeUndefined();
});

test('a store that can not be asked takes nothing away', async () => {
  const { groupId } = await aGroup();
  lostAnswer = '/privacy-groups/get';
  const change = { announcementEnc: 'AAAA' };
  await expect(ann.service.updatePrivacyGroupMeta(ann.did, groupId, change)).rejects.toThrow();
  lostAnswer = '/privacy-groups/get';
  await ann.service.refreshPrivacyGroupState(groupId, ann.did);
  lostAnswer = '/members/check';
  const signPub = Buffer.from((await ann.getGk(ann.did, groupId))?.sign.publicKey ?? []);
  const verdictOn = (group: string) =>
    ann.service.verifyPrivacyMembership(group, signPub.toString('hex'));
  expect(await verdictOn(groupId)).toEqual({ verdict: 'unknown' });
  const elsewhere = 'cd'.repeat(16);
  expect(await verdictOn(elsewhere)).toEqual({ verdict: 'unknown' });
  expect(await ann.requests.getPrivacyGroup(groupId)).toMatchObject({ name: 'Book club' });
  expect(ann.groups.getMyGroup(groupId)).toBeDefined();
});
