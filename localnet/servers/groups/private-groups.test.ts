import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { anonSignCanonical, anonVerifyCanonical, genGk } from '@/services/crypto/social-crypto';
import { privacyCanon } from '@/services/groups/requests/privacy-group-canon';
import { type LocalNetwork, startLocalNetwork } from '../../network.ts';
import { asMember, base64 } from '../../test-phone.ts';

let network: LocalNetwork;
beforeAll(async () => {
  network = await startLocalNetwork();
});
afterAll(() => network.stop());

function somebody() {
  const identity = genGk();
  const signPub = base64(identity.sign.publicKey);
  const boxPub = base64(identity.box.publicKey);
  return { identity, signPub, boxPub, ask: asMember(network, identity) };
}
type Somebody = ReturnType<typeof somebody>;

async function startGroup() {
  const id = randomBytes(16);
  const groupId = base64(id);
  const owner = somebody();
  const { ask, signPub: ownerAnon, identity } = owner;
  const group = { groupId, ownerAnon, name: 'Masks', memberCap: 500, inviteVer: 1 };
  await ask('/v1/privacy-groups/create', { group, originalExpiry: '0' });
  return {
    groupId,
    owner,
    register({ signPub, boxPub }: Somebody, ver = 1, expiry = 0, signer = identity) {
      const signed = privacyCanon.invite(id.toString('hex'), ver, expiry);
      const ownerSig = base64(anonSignCanonical(signer.sign.secretKey, signed));
      const inviteToken = { groupId, ver, ownerSig, ...(expiry && { expiry: String(expiry) }) };
      return ask('/v1/privacy-groups/members/register', { groupId, signPub, boxPub, inviteToken });
    },
    remove: ({ signPub: targetSignPub }: Somebody) =>
      ask('/v1/privacy-groups/members/update', {
        ...{ groupId, targetSignPub, op: 'MEMBERSHIP_OP_REMOVE' },
      }),
    check: ({ signPub }: Somebody) => ask('/v1/privacy-groups/members/check', { groupId, signPub }),
    roster: ({ ask, signPub: requesterSignPub } = owner) =>
      ask('/v1/privacy-groups/roster', { groupId, requesterSignPub }),
    invite: () => ask('/v1/privacy-groups/invite/expiry/get', { groupId }),
    /** Whether the owner's signature that the store shows for the invite is genuine. */
    isProven(signed: (time: number) => Uint8Array, sigOwnerAnon = '', timestamp = '') {
      const signature = new Uint8Array(Buffer.from(sigOwnerAnon, 'base64'));
      return anonVerifyCanonical(identity.sign.publicKey, signed(Number(timestamp)), signature);
    },
    hex: id.toString('hex'),
  };
}

test('members are known by their keys, and a removed one stays out', async () => {
  const group = await startGroup();
  const [ben, cat] = [somebody(), somebody()];
  expect(await group.register(ben)).not.toHaveProperty('error');
  await group.register(ben);
  await group.register(cat);
  expect(await group.check(ben)).toEqual({
    ...{ exists: true, status: 'MEMBER_STATUS_ACTIVE', keyEpoch: '3' },
  });
  const { members, count, membersRevision } = await group.roster(cat);
  expect({ count, membersRevision }).toEqual({ count: 3, membersRevision: '3' });
  const rows = members.map((each) => [each.signPub, [each.boxPub, each.joinedEpoch]]);
  expect(Object.fromEntries(rows)).toEqual({
    [group.owner.signPub]: [undefined, '1'],
    [ben.signPub]: [ben.boxPub, '2'],
    [cat.signPub]: [cat.boxPub, '3'],
  });

  const { groupId } = group;
  expect(await cat.ask('/v1/privacy-groups/leave', { groupId, signPub: cat.signPub })).toEqual({
    updatedEpoch: '3',
  });
  expect(await group.remove(ben)).toEqual({ updatedEpoch: '4' });
  expect(await group.check(ben)).toMatchObject({ status: 'MEMBER_STATUS_REMOVED' });
  expect(await group.register(ben)).toMatchObject({ error: { code: 'ERR_INVITE_INVALID' } });
  expect(await group.roster(ben)).toMatchObject({ error: { code: 'ERR_NOT_MEMBER' } });
  expect(await group.roster()).toMatchObject({ count: 1 });
});

test('whoever holds an invite cannot put their box key in the place of a member’s', async () => {
  const group = await startGroup();
  const thief = { ...somebody(), signPub: group.owner.signPub };
  expect(await group.register(thief)).toHaveProperty('error');
  expect((await group.roster()).members[0]).not.toHaveProperty('boxPub');
});

test('an invite holds for its version and time, and the owner can prove its making', async () => {
  const group = await startGroup();
  const { groupId, owner, hex } = group;
  const key = owner.identity.sign.publicKey;
  const created = await group.invite();
  expect(created).toMatchObject({
    state: { ver: 1, found: false, expiry: '0', revision: '0' },
    issuance: { fromCreation: true, originalExpiry: '0' },
  });
  const { sigOwnerAnon, timestamp } = created.issuance ?? {};
  const creation = (time: number) => privacyCanon.create(hex, key, 1, 0, time);
  expect(group.isProven(creation, sigOwnerAnon, timestamp)).toBe(true);

  const change = { groupId, expectedVer: 1, expectedRevision: '0', expiry: '1' };
  const update = () => owner.ask('/v1/privacy-groups/invite/expiry/update', change);
  expect(await update()).toEqual({ state: { ver: 1, found: true, expiry: '1', revision: '1' } });
  expect(await group.register(somebody())).toHaveProperty('error');

  const request = { groupId, expectedVer: 1, originalExpiry: '0' };
  const time = String(Date.now());
  const rotate = () => owner.ask('/v1/privacy-groups/invite/rotate', request, time);
  expect(await rotate()).toEqual({ newVer: 2 });
  expect(await rotate()).toEqual({ newVer: 2 });
  const { issuance } = await group.invite();
  const rotation = (at: number) => privacyCanon.inviteRotate(hex, 1, 0, at);
  expect(group.isProven(rotation, issuance?.sigOwnerAnon, issuance?.timestamp)).toBe(true);

  const outcomes = [
    await group.register(somebody(), 1),
    await group.register(somebody(), 2, 1),
    await group.register(somebody(), 2, 0, somebody().identity),
  ];
  expect(outcomes.map(({ error }) => error?.code)).toEqual(Array(3).fill('ERR_INVITE_INVALID'));
  expect(await group.register(somebody(), 2)).not.toHaveProperty('error');
});
