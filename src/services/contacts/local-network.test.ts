import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { canonicalDid, type Did, didHex } from '@/lib/did';
import { wireDid } from '@/services/store/wire-did';
import { startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';

// Tests the contacts store with its database, against servers that check the requests like the real
// ones.

let network: LocalNetwork;

beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => network.stop());

const [BEN, CAT, DAN, EVE] = ['b', 'c', 'd', 'e'].map((digit) => `did:zq:${digit.repeat(32)}`) as [
  Did,
  Did,
  Did,
  Did,
];

/** Starts a new phone, or continues with the data of an earlier one. */
async function signIn(folder?: string) {
  const phone = await startPhone(network.config, folder);
  const did = await phone.enter('ann@example.com');

  const contacts = await import('@/state/contacts');
  const sync = await import('./contacts-sync');
  contacts.loadContactsForDid(did);
  await contacts.contactsReady();
  return {
    did,
    folder: phone.folder,
    ...contacts,
    ...sync,
    ...(await import('./contact-service')),
  };
}

test('a fresh install gets back who was added, how they are called and who is blocked', async () => {
  const old = await signIn();
  old.addContact(BEN, 'Benny');
  old.addContact(CAT);
  old.blockPeer(DAN);
  old.addContact(EVE, 'never again');
  await old.refreshContactsFromStore(old.did);
  await old.setContactRemark(CAT, 'Kitty');
  old.blockPeer(EVE);
  old.blockPeer(BEN);
  old.unblockPeer(BEN);
  await old.refreshBlocksFromStore(old.did);

  const fresh = await signIn();
  expect(fresh.did).toBe(old.did);
  expect(fresh.getContacts()).toEqual([]);
  await fresh.refreshContactsFromStore(fresh.did);
  expect(fresh.getContacts()).toHaveLength(4);
  expect(fresh.getContact(BEN)).toMatchObject({ state: 'single', remark: 'Benny' });
  expect(fresh.getContact(CAT)).toMatchObject({ state: 'single', remark: 'Kitty' });
  expect(fresh.getContact(DAN)).toMatchObject({ state: 'blocked', prevState: 'stranger' });
  expect(fresh.getContact(EVE)).toMatchObject({
    state: 'blocked',
    prevState: 'single',
    remark: 'never again',
  });

  await fresh.removeContact(CAT);
  await old.refreshAfterContactChange(old.did);
  expect(old.getContact(CAT)).toBeUndefined();
});

test('what was done without a connection holds, also after a restart', async () => {
  const before = await signIn();
  await before.refreshContactsFromStore(before.did);
  vi.stubGlobal('fetch', async () => {
    throw new TypeError('offline');
  });
  const [fay, gus] = [canonicalDid('f0'.repeat(16)), canonicalDid('90'.repeat(16))];
  before.addContact(fay, 'Fay from work');
  before.blockPeer(gus);
  before.blockPeer(BEN);
  before.unblockPeer(DAN);
  await expect(before.refreshContactsFromStore(before.did)).rejects.toThrow();

  const restarted = await signIn(before.folder);
  await restarted.refreshBlocksFromStore(restarted.did);
  await restarted.refreshContactsFromStore(restarted.did);
  const fresh = await signIn();
  await fresh.refreshContactsFromStore(fresh.did);
  for (const phone of [restarted, fresh]) {
    expect(phone.getContact(fay)).toMatchObject({ state: 'single', remark: 'Fay from work' });
    expect(phone.isBlocked(gus)).toBe(true);
    expect(phone.getContact(BEN)).toMatchObject({ state: 'blocked', remark: 'Benny' });
    expect(phone.getContact(DAN)).toBeUndefined();
  }
});

test('profiles and long lists', async () => {
  const { did, ...phone } = await signIn();
  const requests = await import('./relation-requests');
  const { putProfile, getProfile, batchGetProfiles } = requests;
  await putProfile({ did, nickname: 'Ann', avatarRef: 'builtin:mood-01' }, 5);
  await putProfile({ did, nickname: 'Anna' }, 6);
  await putProfile({ did, nickname: 'Old', avatarRef: '' }, 4);
  const profile = { did, exists: true, nickname: 'Anna', avatarRef: 'builtin:mood-01', version: 6 };
  expect(await getProfile(did)).toEqual(profile);
  expect(await getProfile(BEN)).toEqual({ did: BEN, exists: false });
  expect(await batchGetProfiles(network.config.STORE_SWARM0_URL, [BEN, did, did])).toEqual(
    new Map([[didHex(did), profile]]),
  );
  await expect(putProfile({ did: BEN })).rejects.toThrow('设备会话与目标身份不一致');
  await expect(putProfile({ did }, 0)).rejects.toThrow('版本号无效');

  // More people than one page of the contacts or of the block list contains.
  const many = Array.from({ length: 250 }, (_, n) => canonicalDid(`${1000 + n}`.repeat(8)));
  const { putRelationEdge, listRelations, batchRemoveRelationEdges } = requests;
  await Promise.all(
    many.map((peerDid) => putRelationEdge({ ownerDid: did, peerDid, state: 'blocked' })),
  );
  await Promise.all(many.map((peer) => phone.pushBlock(peer, true, did)));
  const { edges } = await listRelations(did);
  const listed = edges.filter(({ state }) => state === 'blocked').map(({ peerDid }) => peerDid);
  expect(new Set(listed)).toEqual(new Set(many));
  expect(await phone.pullBlocks(did)).toEqual(expect.arrayContaining(many));
  expect(await batchRemoveRelationEdges([...many].reverse())).toEqual({
    removed: 250,
    requested: 250,
  });

  await expect(phone.pushBlock(BEN, true, CAT)).rejects.toThrow('ERR_STALE_SESSION');
  await expect(phone.pushDelete(BEN, CAT)).rejects.toThrow('ERR_STALE_SESSION');
});

test('a list of contacts that never ends is not asked for without a pause', async () => {
  const { did } = await signIn();
  const { listRelations } = await import('./relation-requests');
  const edges = [BEN, CAT].map((contact) => ({ peerDid: wireDid(contact) }));
  let pages = 0;
  const endLie = network.lie('/v1/relations/list', () => {
    pages += 1;
    return { edges, nextCursor: `${pages}` };
  });
  for (const _ of [1, 2, 3]) {
    await expect(listRelations(did)).rejects.toThrow('ERR_INCOMPLETE_CONTACT_LIST');
  }
  endLie();
  expect(pages).toBe(100);
});

test('null instead of a list means that nobody is in it', async () => {
  const { did, pullBlocks, pullContacts } = await signIn();
  const endLies = [
    network.lie('/v1/blocks/list', () => ({ entries: null, nextCursor: null })),
    network.lie('/v1/relations/list', () => ({ edges: null, nextCursor: null })),
  ];
  expect(await pullBlocks(did)).toEqual([]);
  expect((await pullContacts(did)).edges).toEqual([]);
  for (const end of endLies) end();
});
