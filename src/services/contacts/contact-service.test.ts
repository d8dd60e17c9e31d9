import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { openContactRemark } from '@/services/crypto/social-crypto';
import type { NameCard } from '@/services/name/name-gateway';
import { createContactService } from './contact-service';
import type { StoreProfile } from './contact-types';
import { BatchProfileUnavailable } from './profile-requests';

const ME = canonicalDid('0'.repeat(32));
const BODY = 'a'.repeat(32);
const ANN = canonicalDid(BODY);
const KEY = new Uint8Array(32).fill(1);

function setUp() {
  const ports = {
    putBlock: vi.fn(async () => ({ createdAt: 1 })),
    removeBlock: vi.fn(async () => ({ ok: true as const })),
    listBlocks: vi.fn(async (_cursor?: string) => ({
      entries: [{ blockedDid: ANN, createdAt: 1 }],
      nextCursor: '',
    })),
    loadPastBlocks: vi.fn(async () => {}),
    notePastBlock: vi.fn(async () => {}),
    noteBlocks: vi.fn(),
    putRelationEdge: vi.fn(async (_edge: { remarkEnc?: string }) => ({ ok: true as const })),
    deleteRelationEdge: vi.fn(async () => ({ ok: true as const })),
    listRelations: async () => ({ edges: [], cursor: 0 }),
    getProfile: vi.fn(async (did: Did): Promise<StoreProfile> => ({ did, exists: false })),
    batchGetProfiles: vi.fn(async (_store: string, _dids: readonly Did[]) => new Map()),
    resolveStoreForDid: vi.fn(async (_did: Did) => 'store'),
    resolveIdentity: vi.fn(async (_name: string): Promise<NameCard | null> => null),
    searchIdentity: async () => [],
    loadRemarkPdk: vi.fn(async (): Promise<Uint8Array | null> => KEY),
  };
  return { service: createContactService(ports), ports };
}

test('remarks leave the phone sealed, or not at all', async () => {
  const { service, ports } = setUp();
  const sent = () => ports.putRelationEdge.mock.lastCall?.[0].remarkEnc;
  await service.pushAddContact(ME, ANN, ' Annie ');
  expect(openContactRemark(KEY, sent() ?? '', ANN)).toBe('Annie');
  await service.pushRemark(ME, ANN, ' ');
  expect(sent()).toBeUndefined();

  ports.loadRemarkPdk.mockResolvedValue(null);
  await service.pushAddContact(ME, ANN, 'Annie');
  expect(sent()).toBeUndefined();
  ports.putRelationEdge.mockClear();
  await expect(service.pushRemark(ME, ANN, 'Annie')).rejects.toThrow('ERR_REMARK_KEY_UNAVAILABLE');
  expect(ports.putRelationEdge).not.toHaveBeenCalled();
});

test('the other devices hear of what the store has taken, and nothing depends on it', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { service, ports } = setUp();
  const contactsChanged = vi.fn().mockRejectedValue(new Error('offline'));
  const blocksChanged = vi.fn().mockRejectedValue(new Error('offline'));
  service.setContactsChangedNotifier(contactsChanged);
  service.setBlockChangedNotifier(blocksChanged);
  await service.pushDelete(ANN, ME);
  await service.pushBlock(ANN, true, ME);
  expect(contactsChanged.mock.calls).toEqual([[ME]]);
  expect(blocksChanged.mock.calls).toEqual([[ME]]);

  ports.removeBlock.mockRejectedValue(new Error('refused'));
  await expect(service.pushBlock(ANN, false, ME)).rejects.toThrow('refused');
  expect(blocksChanged).toHaveBeenCalledOnce();
});

test('a block is known by the start that the list names, as its end will be noted with that', async () => {
  const { service, ports } = setUp();
  ports.putBlock.mockResolvedValue({ createdAt: 4 });
  await service.pushBlock(ANN, true, ME);
  const blocks = [{ blockedDid: ANN, createdAt: 1 }];
  await vi.waitFor(() => expect(ports.noteBlocks).toHaveBeenCalledExactlyOnceWith(blocks));
});

test('the store forgets a block only after its times were noted', async () => {
  const { service, ports } = setUp();
  ports.listBlocks.mockRejectedValueOnce(new Error('offline'));
  await expect(service.pushBlock(ANN, false, ME, 9)).rejects.toThrow('offline');
  expect(ports.removeBlock).not.toHaveBeenCalled();
  await service.pushBlock(ANN, false, ME, 9);
  expect(ports.notePastBlock).toHaveBeenCalledExactlyOnceWith(ME, ANN, 1, 9);
  expect(ports.notePastBlock).toHaveBeenCalledBefore(ports.removeBlock);
});

test('a block list whose pages go round in a circle is no list', async () => {
  const { service, ports } = setUp();
  const next: Record<string, string> = { '': 'a', a: 'b', b: 'a' };
  ports.listBlocks.mockImplementation(async (cursor = '') => ({
    entries: [],
    nextCursor: next[cursor] ?? '',
  }));
  await expect(service.pullBlocks()).rejects.toThrow('BlockRegistry 返回重复游标');
});

test('a block list that never ends is not asked for without a pause', async () => {
  const { service, ports } = setUp();
  ports.listBlocks.mockImplementation(async (cursor = '') => ({
    entries: [],
    nextCursor: `${cursor}a`,
  }));
  for (const _ of [1, 2, 3]) {
    await expect(service.pullBlocks(ME)).rejects.toMatchObject({ code: 'ERR_ENDLESS_LIST' });
  }
  expect(ports.listBlocks.mock.calls.length).toBeLessThan(400);
});

test('people can be found by DID or by name', async () => {
  const { service, ports } = setUp();
  expect(await service.resolveToDid(` ${BODY} `)).toEqual({ did: ANN });
  expect(await service.resolveToDid('@ann')).toEqual({ error: 'not-found' });
  ports.resolveIdentity.mockResolvedValue({ did: ANN });
  expect(await service.resolveToDid('@ann')).toEqual({ did: ANN });
});

test('a card has the name of the name service and the rest of the profile', async () => {
  const { service, ports } = setUp();
  ports.resolveIdentity.mockResolvedValue({ did: ANN, username: 'ann', avatarRef: 'old' });
  expect(await service.fetchPeerCard(ANN)).toEqual({ username: 'ann', avatarRef: 'old' });

  ports.getProfile.mockResolvedValue({ did: ANN, exists: true, username: 'x', avatarRef: 'new' });
  const card = { nickname: '', username: 'ann', avatarRef: 'new' };
  expect(await service.fetchPeerCard(ANN)).toEqual(card);

  ports.getProfile.mockResolvedValue({ did: ANN, exists: true, nickname: 'ben', username: 'x' });
  ports.resolveIdentity.mockResolvedValue({ did: ANN });
  const nameless = { nickname: 'ben', username: '' };
  expect(await service.fetchPeerCard(ANN)).toEqual(nameless);

  ports.resolveIdentity.mockRejectedValue(new Error('offline'));
  ports.getProfile.mockResolvedValue({ did: ANN, exists: true, username: 'x', avatarRef: 'new' });
  expect(await service.fetchPeerCard(ANN)).toEqual({ ...card, username: 'x' });
});

test('the name service is asked once a day for a list, and for whoever is looked at', async () => {
  const { service, ports } = setUp();
  ports.batchGetProfiles.mockResolvedValue(new Map([[BODY, { did: ANN, exists: true }]]));
  ports.resolveIdentity.mockResolvedValueOnce(null).mockResolvedValue({ did: ANN });
  for (const _ of [1, 2, 3]) await service.fetchPeerCardsMany([ANN]);
  expect(ports.resolveIdentity).toHaveBeenCalledTimes(2);
  ports.resolveIdentity.mockResolvedValue({ did: ANN, username: 'ann' });
  await service.fetchPeerCard(ANN);
  expect((await service.fetchPeerCardsMany([ANN])).get(BODY)?.username).toBe('ann');
  expect(ports.resolveIdentity).toHaveBeenCalledTimes(3);

  ports.batchGetProfiles.mockRejectedValue(new Error('offline'));
  ports.resolveIdentity.mockRejectedValue(new Error('offline'));
  expect((await service.fetchPeerCardsMany([ANN])).size).toBe(0);
});

test('the cards of many people take few requests', async () => {
  const { service, ports } = setUp();
  const dids = Array.from({ length: 1210 }, (_, n) => canonicalDid(`${n}`.padStart(32, '0')));
  const isOld = (did: string) => did.endsWith('7');
  ports.resolveStoreForDid.mockImplementation(async (did) => (isOld(did) ? 'old' : 'new'));
  ports.batchGetProfiles.mockImplementation(async (store, asked) => {
    if (store === 'old') throw new BatchProfileUnavailable();
    return new Map(
      asked.map((did) => [did.slice(7), { did, exists: true, nickname: did.slice(-4) }]),
    );
  });
  let running = 0;
  let most = 0;
  ports.getProfile.mockImplementation(async (did) => {
    running += 1;
    most = Math.max(most, running);
    await Promise.resolve();
    running -= 1;
    return { did, exists: did.endsWith('17') };
  });

  const cards = await service.fetchPeerCardsMany([...dids, ...dids]);
  const sizes = ports.batchGetProfiles.mock.calls.map(([store, asked]) => [store, asked.length]);
  expect(sizes).toEqual(
    expect.arrayContaining([
      ['new', 500],
      ['new', 500],
      ['new', 89],
      ['old', 121],
    ]),
  );
  expect(most).toBe(6);
  expect(cards.size).toBe(1089 + 12);
  expect(cards.get('12'.padStart(32, '0'))).toEqual({ nickname: '0012' });
  expect(cards.get('17'.padStart(32, '0'))).toEqual({ nickname: '' });
});
