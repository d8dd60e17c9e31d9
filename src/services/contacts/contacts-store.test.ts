import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { AccountDb } from '@/state/db/create-account-db';
import type { Contact, RelationEdge } from './contact-types';
import { createContactsStore } from './contacts-store';
import type { PeerCards } from './create-peer-cards';

const ME = canonicalDid('0'.repeat(32));
const OTHER = canonicalDid('1'.repeat(32));
const BODY = 'a'.repeat(32);
const ANN = canonicalDid(BODY);
const BEN = canonicalDid('b'.repeat(32));

const NOW = 1_700_000_000_000;
const contact: Contact = { did: ANN, state: 'single', remark: 'Annie', remarkAt: 5, addedAt: 1 };
const blocked: Contact = { ...contact, state: 'blocked', prevState: 'single' };
const blockedStranger: Contact = { did: ANN, state: 'blocked', prevState: 'stranger', addedAt: 1 };

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

interface Phone {
  contacts?: Contact[];
  /** The phone's key-value storage, if the test continues with an earlier one. */
  kv?: Map<string, unknown>;
}

async function setUp({ contacts = [], kv = new Map() }: Phone = {}) {
  const db = {} as AccountDb;
  const rows = new Map(contacts.map((each) => [each.did, each]));
  const blocks = vi.fn(async (): Promise<Did[]> => []);
  const server = {
    pushAddContact: vi.fn(async () => {}),
    pushRemark: vi.fn(async (): Promise<{ ok: boolean; updatedAt?: number }> => ({ ok: true })),
    pushDelete: vi.fn(async () => ({ ok: true })),
    pushBlock: vi.fn(async () => {}),
    pullBlocks: blocks,
    pullContacts: vi.fn(async () => ({ edges: [] as RelationEdge[] })),
    fetchPeerCard: vi.fn(async () => ({})),
    fetchPeerCardsMany: vi.fn<PeerCards['fetchPeerCardsMany']>(async () => new Map()),
    searchIdentity: async () => [],
    wasBlockedAt: (_did: Did, time: number) => time < NOW,
    forgetFromBlocked: vi.fn(async () => {}),
  };
  const repository = {
    openAccountDb: vi.fn(async () => db),
    getAccountDb: () => db,
    accountDbDidHex: () => '0'.repeat(32),
    listContacts: async () => [...rows.values()],
    getContactByDid: async (_: AccountDb, did: Did) => rows.get(did) ?? null,
    upsertContact: async (_: AccountDb, each: Contact) => void rows.set(each.did, each),
    deleteContact: async (_: AccountDb, did: Did) => void rows.delete(did),
    kvGet: vi.fn(async (key: string) => structuredClone(kv.get(key))),
    kvSet: vi.fn(async (key: string, value: unknown) => void kv.set(key, structuredClone(value))),
    kvRemove: async (key: string) => void kv.delete(key),
  };
  const store = createContactsStore(repository, server);
  store.loadContactsForDid(ME);
  await store.contactsReady();
  return { store, server, repository, rows, kv };
}

type Setup = Awaited<ReturnType<typeof setUp>>;
type Store = Setup['store'];

const CHANGES: [string, Contact[], (store: Store) => unknown, object | undefined, unknown[][]][] = [
  [
    'adding a stranger',
    [],
    (store) => store.addContact(ANN, ' Annie '),
    { did: ANN, state: 'single', remark: 'Annie', addedAt: NOW },
    [['pushAddContact', ME, ANN, 'Annie']],
  ],
  ['adding a contact again', [contact], (store) => store.addContact(ANN), contact, []],
  [
    'adding a blocked one with a remark',
    [blocked],
    (store) => store.addContact(ANN, 'Anna'),
    { ...blocked, remark: 'Anna' },
    [['pushRemark', ME, ANN, 'Anna']],
  ],
  [
    'blocking a contact',
    [contact],
    (store) => store.blockPeer(ANN),
    blocked,
    [['pushBlock', ANN, true, ME, undefined]],
  ],
  [
    'blocking a stranger',
    [],
    (store) => store.blockPeer(ANN),
    { ...blockedStranger, addedAt: NOW },
    [['pushBlock', ANN, true, ME, undefined]],
  ],
  ['blocking twice', [blocked], (store) => store.blockPeer(ANN), blocked, []],
  [
    'unblocking a contact',
    [blocked],
    (store) => store.unblockPeer(ANN),
    { ...contact, prevState: undefined },
    [['pushBlock', ANN, false, ME, NOW]],
  ],
  [
    'unblocking a stranger',
    [blockedStranger],
    (store) => store.unblockPeer(ANN),
    undefined,
    [['pushBlock', ANN, false, ME, NOW]],
  ],
  ['unblocking a contact that is not blocked', [contact], (s) => s.unblockPeer(ANN), contact, []],
  [
    'removing a contact',
    [contact],
    (store) => store.removeContact(ANN),
    undefined,
    [['pushDelete', ANN, ME]],
  ],
  [
    'a remark of blanks',
    [contact],
    (store) => store.setContactRemark(ANN, '  '),
    { ...contact, remark: undefined, remarkAt: NOW },
    [['pushRemark', ME, ANN, undefined]],
  ],
];

test.each(CHANGES)('%s', async (_, contacts, change, after, told) => {
  const { store, server, rows } = await setUp({ contacts });
  await change(store);
  await vi.runAllTimersAsync();
  expect(store.getContact(ANN)).toEqual(after);
  expect(rows.get(ANN)).toEqual(after);
  const pushes = ['pushAddContact', 'pushRemark', 'pushDelete', 'pushBlock'] as const;
  expect(pushes.flatMap((name) => server[name].mock.calls.map((args) => [name, ...args]))).toEqual(
    told,
  );
});

test('a remark has to fit its room', async () => {
  const { store, server } = await setUp({ contacts: [contact] });
  const tooLong = '联系人备注超过 24 个输入单位';
  expect(() => store.addContact(BEN, 'x'.repeat(25))).toThrow(tooLong);
  await expect(store.setContactRemark(ANN, '中'.repeat(13))).rejects.toThrow(tooLong);
  expect(server.pushRemark).not.toHaveBeenCalled();
  await store.setContactRemark(ANN, '中'.repeat(12));
  expect(store.getContact(ANN)?.remark).toHaveLength(12);
});

test('a change that somebody waits for is made only when the store has taken it', async () => {
  const { store, server } = await setUp({ contacts: [contact] });
  const refusal = new CodedError('ERR_REMARK_KEY_UNAVAILABLE');
  server.pushRemark.mockRejectedValueOnce(refusal);
  await expect(store.setContactRemark(ANN, 'Anna')).rejects.toBe(refusal);
  server.pushRemark.mockResolvedValueOnce({ ok: false });
  await expect(store.setContactRemark(ANN, 'Anna')).rejects.toThrow('ERR_CONTACT_WRITE_FAILED');
  await expect(store.removeContact(BEN)).rejects.toThrow('ERR_CONTACT_NOT_FOUND');
  expect(store.getContact(ANN)).toBe(contact);
  expect(store.getContactWriteRevision()).toBe(0);

  const removals = [store.removeContact(ANN), store.removeContact(ANN)];
  store.loadContactsForDid(OTHER);
  expect(await Promise.allSettled(removals)).toMatchObject([
    { reason: { code: 'ERR_STALE_SESSION' } },
    { reason: { code: 'ERR_BUSY' } },
  ]);
  expect(store.getContact(ANN)).toBe(contact);
});

test('a remark gives way to a later one that arrives meanwhile', async () => {
  const { store, server } = await setUp({ contacts: [contact] });
  server.pushRemark.mockImplementationOnce(async () => {
    store.importContacts([{ did: ANN, remark: 'from the tablet', remarkAt: 8 }]);
    return { ok: true, updatedAt: 7 };
  });
  await store.setContactRemark(ANN, 'Anna');
  expect(store.getContact(ANN)).toMatchObject({ remark: 'from the tablet', remarkAt: 8 });
});

test('a contact that is blocked while the list still loads keeps its remark', async () => {
  const { store } = await setUp({ contacts: [contact] });
  store.loadContactsForDid(ME);
  store.blockPeer(ANN);
  expect(store.findLoadedContact(ME, ANN)).toBeUndefined();
  expect(await store.findContactByDid(ME, ANN)).toBe(contact);
  await store.contactsReady();
  expect(store.getContact(ANN)).toEqual(blocked);
});

test('names are refreshed once in five minutes, or when the last attempt brought none', async () => {
  const { store, server } = await setUp({ contacts: [contact] });
  const fetchCards = server.fetchPeerCardsMany;
  store.loadContactsForDid(ME);
  await store.hydrateContactIdentities();
  fetchCards.mockResolvedValue(new Map([[BODY, { nickname: 'Ann' }]]));
  await store.hydrateContactIdentities();
  await store.hydrateContactIdentities();
  expect(fetchCards).toHaveBeenCalledTimes(2);
  const named = store.getContact(ANN);
  expect(named).toEqual({ ...contact, nickname: 'Ann' });

  vi.advanceTimersByTime(300_000);
  await store.hydrateContactIdentities();
  expect(fetchCards).toHaveBeenCalledTimes(3);
  expect(store.getContact(ANN)).toBe(named);
});

test.each([
  ['a contact that the store lacks goes', [contact], [], [], undefined, 1],
  ['so does a blocked one', [blocked], [], [], undefined, 1],
  ['one in both lists is a blocked contact', [contact], [{ did: ANN }], [ANN], blocked, 0],
  [
    'one in the block list alone is a blocked stranger',
    [contact],
    [],
    [ANN],
    { ...contact, state: 'blocked', prevState: 'stranger' },
    0,
  ],
  [
    'a later remark wins',
    [contact],
    [{ did: ANN, remark: 'Anna', remarkAt: 6 }],
    [],
    { ...contact, remark: 'Anna', remarkAt: 6 },
    0,
  ],
  [
    'one that the store had left out comes back',
    [{ ...contact, remark: undefined, remarkAt: 9 }],
    [{ did: ANN, remark: 'Annie', remarkAt: 5 }],
    [],
    contact,
    0,
  ],
  [
    'a later edge without a remark clears it',
    [contact],
    [{ did: ANN, remarkAt: 6 }],
    [],
    { ...contact, remark: undefined, remarkAt: 6 },
    0,
  ],
])('%s', async (_, contacts, remote, blocks, after, gone) => {
  const { store, rows } = await setUp({ contacts });
  expect(store.reconcileRemoteSocial(remote, blocks)).toBe(gone);
  expect(store.getContact(ANN)).toEqual(after);
  expect(rows.get(ANN)).toEqual(after);
});

test('lists that bring nothing new change nothing', async () => {
  const { store } = await setUp({ contacts: [contact, { ...blockedStranger, did: BEN }] });
  const list = store.getContacts();
  const onChange = vi.fn();
  store.subscribe(onChange);
  store.reconcileRemoteSocial([{ did: ANN, remark: 'Old', remarkAt: 4 }], [BEN]);
  expect(store.reconcileRemoteBlocks([BEN])).toBe(0);
  expect(store.getContacts()).toBe(list);
  expect(onChange).not.toHaveBeenCalled();
});

test('the block list says who is blocked', async () => {
  const { store } = await setUp({ contacts: [contact, { ...blockedStranger, did: BEN }] });
  expect(store.reconcileRemoteBlocks([ANN, OTHER])).toBe(3);
  expect(store.getContacts()).toEqual([blocked, { ...blockedStranger, did: OTHER, addedAt: NOW }]);
  expect(store.reconcileRemoteBlocks([])).toBe(2);
  expect(store.getContacts()).toEqual([{ ...contact, prevState: undefined }]);
});

test('whom another own device has added or blocked has a name here, too', async () => {
  const { store, server } = await setUp();
  server.fetchPeerCardsMany.mockImplementation((dids, onProfiles) => {
    onProfiles?.(new Map(dids.map((did) => [did.slice(7), { nickname: `is ${did[7]}` }])));
    // The request for the usernames never ends here, because it can take long for hundreds of
    // people.
    return new Promise(() => {});
  });
  store.reconcileRemoteSocial([{ did: ANN }], []);
  await vi.runAllTimersAsync();
  store.reconcileRemoteBlocks([BEN]);
  await vi.runAllTimersAsync();
  expect(store.getContacts().map(({ nickname }) => nickname)).toEqual(['is a', 'is b']);
  expect(server.fetchPeerCardsMany.mock.calls.map(([dids]) => dids)).toEqual([[ANN], [BEN]]);
});

test('messages wait until the block list is fresh, however long that takes', async () => {
  const { store, server } = await setUp();
  server.pullBlocks.mockRejectedValueOnce(new Error('offline')).mockResolvedValue([ANN]);
  const onFresh = vi.fn();
  const fresh = store.waitForFreshBlocks(ME, onFresh);
  await vi.advanceTimersByTimeAsync(2999);
  expect(store.isBlockListReadyForAccount(ME)).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(await fresh).toEqual([ANN]);
  expect(store.isBlockListReadyForAccount(ME)).toBe(true);
  expect(onFresh).toHaveBeenCalledOnce();

  server.pullBlocks.mockRejectedValue(new Error('offline'));
  const late = store.waitForFreshBlocks(ME).catch((error) => error.message);
  await vi.advanceTimersByTimeAsync(100);
  // The known list stays valid while a newer one can't be loaded, until somebody signs in.
  expect(store.isBlockListReadyForAccount(ME)).toBe(true);
  store.loadContactsForDid(OTHER);
  await vi.advanceTimersByTimeAsync(3000);
  expect(await late).toBe('屏蔽名单同步已因身份切换而取消');
  store.loadContactsForDid(ME);
  store.waitForFreshBlocks(ME).catch(() => {});
  expect(store.isBlockListReadyForAccount(ME)).toBe(false);
});

test('a store that can’t be reached is asked less and less often, but not in the first minute', async () => {
  const { store, server } = await setUp();
  const begun = Date.now();
  const times: number[] = [];
  server.pullBlocks.mockImplementation(async () => {
    times.push(Date.now() - begun);
    throw new Error('offline');
  });
  store.waitForFreshBlocks(ME).catch(() => {});
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(times.filter((ms) => ms < 60_000)).toHaveLength(20);
  expect(Number(times.at(-1)) - Number(times.at(-2))).toBe(20_000);
  store.loadContactsForDid(OTHER);
});

test('somebody blocked while the store makes its list stays blocked', async () => {
  const { store, server } = await setUp();
  server.pullBlocks.mockImplementationOnce(async () => {
    store.blockPeer(ANN);
    await vi.advanceTimersByTimeAsync(10);
    return [];
  });
  server.pullBlocks.mockResolvedValue([ANN]);
  await store.refreshBlocksFromStore(ME);
  expect(store.isBlocked(ANN)).toBe(true);
});

test('a change of the block list on another device counts, also while the list is loading', async () => {
  const { store, server } = await setUp({ contacts: [contact] });
  const revision = store.getContactWriteRevision();
  let notice: Promise<unknown> | undefined;
  server.pullBlocks.mockImplementationOnce(async () => {
    notice = store.refreshBlocksFromStore(ME);
    return [ANN];
  });
  await store.refreshBlocksFromStore(ME);
  await notice;
  expect(store.isBlocked(ANN)).toBe(false);
  // Whoever was loading the contacts, and with them the blocked people, loads both again.
  expect(store.getContactWriteRevision()).toBeGreaterThan(revision);
});

test('what somebody sent during an earlier block stays hidden', async () => {
  const { store } = await setUp({ contacts: [contact] });
  const times = [NOW - 1, NOW, undefined];
  expect(times.map((time) => store.isBlocked(ANN, time))).toEqual([true, false, false]);
});

test('what the store has not heard of is sent again, and holds until then', async () => {
  const phone = await setUp({ contacts: [{ ...blockedStranger, did: BEN }] });
  const offline = new Error('offline');
  phone.server.pushAddContact.mockRejectedValue(offline);
  phone.server.pushBlock.mockRejectedValue(offline);
  phone.store.addContact(ANN, 'Annie');
  phone.store.blockPeer(OTHER);
  phone.store.unblockPeer(BEN);
  await vi.advanceTimersByTimeAsync(0);
  phone.store.clearContactsInMemory();
  expect(JSON.stringify([...phone.kv])).not.toContain('Annie');
  vi.setSystemTime(NOW + 3_600_000);

  const { store, server } = await setUp({ contacts: [...phone.rows.values()], kv: phone.kv });
  server.pushAddContact.mockRejectedValueOnce(offline);
  server.pushBlock.mockRejectedValue(offline);
  server.pullBlocks.mockResolvedValue([BEN]);
  expect(await store.refreshBlocksFromStore(ME)).toEqual([OTHER]);
  expect(store.withUnsentChanges(ME, [], [BEN])).toEqual({
    contacts: [{ did: ANN }],
    blocked: [OTHER],
  });

  server.pushBlock.mockResolvedValue();
  await store.sendUnsentChanges(ME);
  expect(server.pushAddContact).toHaveBeenLastCalledWith(ME, ANN, 'Annie');
  // Ben's block ended when the user lifted it, not when the store heard of it.
  expect(server.pushBlock).toHaveBeenCalledWith(BEN, false, ME, NOW);
  expect(store.withUnsentChanges(ME, [], [])).toEqual({ contacts: [], blocked: [] });
  await vi.runAllTimersAsync();
  expect([...phone.kv.values()]).toEqual([[]]);
});

test('a change that the store could not take follows soon, without anybody’s doing', async () => {
  const { store, server } = await setUp({ contacts: [blocked] });
  server.pushBlock
    .mockRejectedValueOnce(new Error('full'))
    .mockRejectedValueOnce(new Error('full'));
  store.unblockPeer(ANN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.pushBlock).toHaveBeenCalledTimes(3);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(server.pushBlock).toHaveBeenCalledTimes(3);
});

test('a change also follows if this phone could not read its own storage for a moment', async () => {
  const { store, server, repository } = await setUp({ contacts: [blocked] });
  repository.kvGet.mockRejectedValue(new Error('locked'));
  server.pushBlock.mockRejectedValueOnce(new Error('offline'));
  store.unblockPeer(ANN);
  await vi.advanceTimersByTimeAsync(5000);
  repository.kvGet.mockResolvedValue(undefined);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.pushBlock).toHaveBeenCalledTimes(2);
});

test('the store hears of a contact once it is written here, remark and all', async () => {
  const { store, server, repository } = await setUp();
  let write = () => {};
  repository.upsertContact = async () =>
    new Promise((resolve) => {
      write = () => resolve(undefined);
    });
  store.addContact(ANN, 'Annie');
  await vi.runAllTimersAsync();
  expect(server.pushAddContact).not.toHaveBeenCalled();
  write();
  await vi.runAllTimersAsync();
  expect(server.pushAddContact).toHaveBeenCalledOnce();
});

test('a remark that follows before the store has the contact doesn’t take its place', async () => {
  const { store, server } = await setUp();
  server.pushAddContact.mockRejectedValueOnce(new Error('offline'));
  store.addContact(ANN);
  await vi.advanceTimersByTimeAsync(0);
  store.addContact(ANN, 'Annie');
  await vi.runAllTimersAsync();
  expect(server.pushAddContact).toHaveBeenLastCalledWith(ME, ANN, 'Annie');
});

test('somebody whom only another own device has as a contact keeps the remark from there', async () => {
  const { store, server } = await setUp();
  const ann = { ownerDid: ME, peerDid: ANN, state: 'single', remarkEnc: 'sealed', updatedAt: 1 };
  server.pullContacts.mockResolvedValue({ edges: [ann as RelationEdge] });
  for (const did of [ANN, BEN]) store.addContact(did);
  await vi.runAllTimersAsync();
  expect(server.pushAddContact.mock.calls).toEqual([[ME, BEN, undefined]]);
  expect(store.withUnsentChanges(ME, [], []).contacts).toEqual([]);
});

test('a removed contact is not added again by an earlier attempt that failed', async () => {
  const { store, server } = await setUp();
  server.pushAddContact.mockRejectedValueOnce(new Error('offline'));
  store.addContact(ANN);
  await vi.advanceTimersByTimeAsync(0);
  await store.removeContact(ANN);
  await store.sendUnsentChanges(ME);
  expect(server.pushAddContact).toHaveBeenCalledOnce();
});

test('what storage still says of an earlier change is out of date', async () => {
  const key = `contacts.unsent.v1.${'0'.repeat(32)}`;
  const kv = new Map<string, unknown>([[key, [{ did: ANN, change: 'block' }, null]]]);
  const { store, server } = await setUp({ contacts: [blocked], kv });
  store.unblockPeer(ANN);
  expect(server.forgetFromBlocked).toHaveBeenCalledExactlyOnceWith(ANN);
  await store.sendUnsentChanges(ME);
  expect(server.pushBlock.mock.calls).toEqual([[ANN, false, ME, NOW]]);

  await store.discardUnsentChanges(ME);
  expect(kv.size).toBe(0);
});

test('unsent changes that could not be read are neither overwritten nor ignored', async () => {
  const kv = new Map([[`contacts.unsent.v1.${'0'.repeat(32)}`, [{ did: ANN, change: 'block' }]]]);
  const { store, server, repository } = await setUp({ kv });
  repository.kvGet.mockRejectedValue(new Error('locked'));
  server.pushBlock.mockRejectedValue(new Error('offline'));
  store.blockPeer(BEN);
  await expect(store.refreshBlocksFromStore(ME)).rejects.toThrow('locked');
  expect(repository.kvSet).not.toHaveBeenCalled();

  repository.kvGet.mockImplementation(async (key) => kv.get(key));
  expect(await store.refreshBlocksFromStore(ME)).toEqual([BEN, ANN]);
});
