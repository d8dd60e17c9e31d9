import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startPhone } from '../../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../../localnet/network';
import { base64, registerPhone, type TestPhone } from '../../../../localnet/test-phone';

// One phone runs the app's services. The store, which has groups of this phone and of another one,
// checks each request as a real one would.

let network: LocalNetwork;
let ann: Awaited<ReturnType<typeof signIn>>;
let ben: TestPhone;
const { signal } = new AbortController();

beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  ben = await registerPhone(network, 'ben@example.com');
  ann = await signIn('ann@example.com');
});
afterAll(() => network.stop());

async function signIn(address: string) {
  const phone = await startPhone(network.config);
  const did = await phone.enter(address);
  const chats = await import('@/state/chats');
  chats.login('google', did);
  await vi.waitFor(async () => expect(await chats.waitForLocalAccountData(did)).toBe(true));
  return {
    did,
    loader: await import('./group-invite-loader'),
    saver: await import('./invite-expiry-saver'),
    links: await import('@/services/groups/privacy/privacy-invite-store'),
    ...(await import('@/services/groups/group-form')),
    ...(await import('@/services/groups/normal/group-id')),
  };
}

async function annsGroup(isPrivate: boolean) {
  const group = { groupId: ann.newGroupId(), isPrivate, name: 'Climbers' };
  await ann.submitGroupForm({ ...group, ownerDid: ann.did });
  return { ...group, selfDid: ann.did };
}

test.each([
  ['a group', false, (id: string, ver: number) => `kelbo://group/${id}#${ver}`],
  ['a private group', true, (id: string, ver: number) => `kelbo://pgroup/${id}#${ver}.0.`],
])('the owner of %s lets people in, for a time, and by a new link', async (_, isPrivate, start) => {
  const group = await annsGroup(isPrivate);
  const load = () => ann.loader.loadGroupInvite(group, signal);
  const first = await load();
  expect(first).toMatchObject({ ver: 1, isOwner: true, isInvalid: false, expiry: 0 });
  expect(first.link).toContain(start(group.groupId, 1));

  const soon = Date.now() + 60_000;
  const saving = ann.saver.saveGroupInviteExpiry({ ...group, ver: 1 }, soon);
  expect(await load()).toMatchObject({ expiry: soon, isInvalid: false });
  await saving;
  await ann.saver.saveGroupInviteExpiry({ ...group, ver: 1 }, Date.now() - 1000);
  expect(await load()).toMatchObject({ isInvalid: true });

  await ann.loader.regenerateGroupInvite(group, 1, signal);
  const renewed = await load();
  expect(renewed).toMatchObject({ ver: 2, isInvalid: false, expiry: 0 });
  expect(renewed.link).toContain(start(group.groupId, 2));
  const late = ann.loader.regenerateGroupInvite(group, 1, signal);
  await expect(late).rejects.toThrow('ERR_INVITE_VERSION_CHANGED');
});

test('two devices may end the link of a private group at once', async () => {
  const group = await annsGroup(true);
  const end = () => ann.loader.endPrivateLink(group);
  await Promise.all([end(), end()]);
  // The store takes two requests of the same millisecond for one, and makes only one new version.
  const { ver } = await ann.loader.loadGroupInvite(group, signal);
  expect(ver).toBeGreaterThan(1);
});

test('a new phone signs the link of a private group again, just as it was', async () => {
  const group = await annsGroup(true);
  const { link } = await ann.loader.loadGroupInvite(group, signal);
  await ann.links.clearPrivacyInviteLink(ann.did, group.groupId);
  expect((await ann.loader.loadGroupInvite(group, signal)).link).toBe(link);
});

test('a member shows the invite that the owner has issued, if there is one', async () => {
  const groupId = ann.newGroupId();
  const wire = base64(groupId);
  const about = { ownerDid: ben.did, name: 'Hikers', memberCap: 500 };
  const group = { groupId: wire, type: 'GROUP_TYPE_NORMAL' as const, ...about };
  await ben.ask('/v1/groups/create', { group, initialMembers: [] });
  const request = { groupId, selfDid: ann.did, isPrivate: false, name: 'Hikers' };
  const load = () => ann.loader.loadGroupInvite(request, signal);
  expect(await load()).toMatchObject({ ver: 0, isOwner: false, isInvalid: true, link: '' });
  await ben.ask('/v1/groups/invite/put', { token: { groupId: wire, ver: 1 } });
  const link = `kelbo://group/${groupId}#1`;
  expect(await load()).toMatchObject({ ver: 1, isOwner: false, isInvalid: false, link });
});
