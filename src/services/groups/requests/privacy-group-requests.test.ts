import { bytesToHex } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { newGroupId } from '@/services/groups/normal/group-id';
import { startPhone } from '../../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../../localnet/network';

// These tests use the network without signing in, because requests about private groups are signed
// with a member's keys of the group.

let network: LocalNetwork;
let store: Awaited<ReturnType<typeof loadRequests>>;

beforeAll(async () => {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  network = await startLocalNetwork();
  await startPhone(network.config);
  store = await loadRequests();
});
afterAll(() => network.stop());

const loadRequests = async () => ({
  ...(await import('@/services/crypto/social-crypto')),
  ...(await import('./privacy-group-requests')),
  ...(await import('./privacy-group-roster')),
  ...(await import('./privacy-invite-requests')),
});

async function aGroup() {
  const [owner, member] = [store.genGk(), store.genGk()];
  const groupId = newGroupId();
  await store.createPrivacyGroup({ groupId, ownerGk: owner, name: 'Team', memberCap: 5 });
  const token = store.makeInviteToken(owner, groupId, 1);
  await store.registerAnonMember(groupId, member, token);
  return { owner, member, groupId, token };
}

test('members find each other by keys, as long as they belong to the group', async () => {
  const { owner, member, groupId } = await aGroup();
  const counted = vi.fn();
  store.onPrivacyMemberCount(counted);
  const roster = await store.getPrivacyRoster(groupId, member);
  expect(counted).toHaveBeenLastCalledWith(groupId, 2);
  expect(roster).toMatchObject({ count: 2 });
  const { members } = roster;
  expect(
    members.find(({ signPub }) => signPub === bytesToHex(member.sign.publicKey)),
  ).toMatchObject({ boxPub: bytesToHex(member.box.publicKey), joinedEpoch: 2, status: 'active' });
  expect((await store.getPrivacyRoster(groupId, member)).members).toBe(members);
  expect(store.cachedPrivacyRoster(groupId, owner)).toEqual([]);

  expect(await store.removePrivacyMember(groupId, member.sign.publicKey, owner)).toEqual({
    updatedEpoch: 3,
  });
  const removed = { exists: true, status: 'removed', keyEpoch: 3 };
  expect(await store.checkPrivacyMember(groupId, member.sign.publicKey)).toEqual(removed);
  await expect(store.getPrivacyRoster(groupId, member)).rejects.toThrow();
  expect(await store.getPrivacyRoster(groupId, owner)).toMatchObject({ count: 1 });
});

test('a new epoch begins only from the present one', async () => {
  const { owner, groupId } = await aGroup();
  expect(await store.rekeyPrivacyGroup(groupId, 2, owner)).toEqual({ updatedEpoch: 3 });
  await expect(store.rekeyPrivacyGroup(groupId, 2, owner)).rejects.toThrow();
  expect(await store.getPrivacyGroup(groupId)).toMatchObject({ keyEpoch: 3 });
});

test('an invite ends with its version or its expiry', async () => {
  const { owner, groupId, token } = await aGroup();
  const first = await store.getPrivacyInviteExpiry(groupId, owner);
  expect(first).toMatchObject({ ver: 1, originalExpiry: 0, revision: '0' });

  await expect(store.rotatePrivacyInvite(groupId, 1.5, owner)).rejects.toThrow('expected version');
  expect(await store.rotatePrivacyInvite(groupId, 1, owner)).toEqual({ newVer: 2 });
  const join = (invite: typeof token) => store.registerAnonMember(groupId, store.genGk(), invite);
  await expect(join(token)).rejects.toMatchObject({ code: 'ERR_INVITE_INVALID' });
  const second = store.makeInviteToken(owner, groupId, 2);
  await join(second);

  const { ver, revision, originalExpiry } = await store.getPrivacyInviteExpiry(groupId, owner);
  expect([ver, originalExpiry]).toEqual([2, 0]);
  const ended = await store.updatePrivacyInviteExpiry(groupId, ver, revision, 1000, owner);
  expect(ended).toMatchObject({ ver: 2, found: true, expiry: 1000 });
  await expect(join(second)).rejects.toMatchObject({ code: 'ERR_INVITE_INVALID' });
});
