import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { didNamed } from '../../../test/did-named';
import type { Contact, PeerCard } from './contact-types';
import { createPeerCards, type PeerCards } from './create-peer-cards';
import { createPeerProfiles } from './create-peer-profiles';

const BODY = 'a'.repeat(32);
const ANN = canonicalDid(BODY);
const BEN = canonicalDid('b'.repeat(32));
const ME = didNamed('me');

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function setUp() {
  const ports = {
    getContact: vi.fn((_did: string): Contact | undefined => undefined),
    updateContactIdentity: vi.fn(),
    resolvePeerCard: vi.fn(async (): Promise<PeerCard> => ({})),
    fetchPeerCardsMany: vi.fn<PeerCards['fetchPeerCardsMany']>(async () => new Map()),
    serverTimeNow: () => Date.now(),
    saveCard: vi.fn(),
  };
  return { ...createPeerProfiles(ports), ports };
}

test('the people in a list are asked for together, and then have names', async () => {
  const { personDisplayName, nameForOthers, subscribe, ports } = setUp();
  const redraw = vi.fn();
  subscribe(redraw);
  ports.fetchPeerCardsMany.mockResolvedValue(new Map([[BODY, { username: 'ann' }]]));
  expect([ANN, BEN].map(personDisplayName)).toEqual(['aaa…aaa', 'bbb…bbb']);
  await vi.runAllTimersAsync();
  expect(ports.fetchPeerCardsMany).toHaveBeenCalledExactlyOnceWith([ANN, BEN], expect.anything());
  expect(redraw).toHaveBeenCalledOnce();
  expect(personDisplayName(ANN)).toBe('@ann');
  expect(ports.updateContactIdentity.mock.calls).toEqual([[ANN, { username: 'ann' }]]);

  ports.getContact.mockReturnValue({ did: ANN, state: 'single', remark: 'Annie', addedAt: 1 });
  expect([personDisplayName(ANN), nameForOthers(ANN)]).toEqual(['Annie', 'aaa…aaa']);
});

test('people have their nicknames while the name service is asked for hundreds of usernames', async () => {
  const { personDisplayName, getPeerCard, ports } = setUp();
  const { fetchPeerCardsMany } = createPeerCards({
    resolveIdentity: () => new Promise(() => {}),
    resolveStoreForDid: async () => '',
    batchGetProfiles: async () => new Map(),
    getProfile: async (did) => ({ did, exists: true, nickname: did === ANN ? 'Ann' : '' }),
  });
  ports.fetchPeerCardsMany.mockImplementation(fetchPeerCardsMany);
  for (const did of [ANN, BEN]) personDisplayName(did);
  await vi.runAllTimersAsync();
  expect(personDisplayName(ANN)).toBe('Ann');
  // Ben's incomplete card isn't kept, so that his username is still requested later.
  expect(getPeerCard(BEN)).toBeUndefined();
});

test('people are called as before until somebody can be asked', async () => {
  const { personDisplayName, warmPeerCards, recall, ports } = setUp();
  ports.fetchPeerCardsMany.mockResolvedValue(new Map([[BODY, { nickname: 'Ann' }]]));
  await recall(ME, async () => [
    [ANN, { nickname: 'Anna' }],
    [BEN, { nickname: 'Ben' }],
  ]);
  expect([ANN, BEN].map(personDisplayName)).toEqual(['Anna', 'Ben']);
  warmPeerCards([ANN, BEN]);
  await vi.runAllTimersAsync();
  expect(ports.saveCard).toHaveBeenCalledExactlyOnceWith(
    ANN,
    expect.objectContaining({ nickname: 'Ann' }),
  );
  await recall(ME, async () => [[ANN, { nickname: 'Anna' }]]);
  expect(personDisplayName(ANN)).toBe('Ann');
});

test('each identity on this phone finds out for itself whom it has met', async () => {
  const { warmPeerCards, recall, ports } = setUp();
  const nobody = async () => [];
  await recall(ME, nobody);
  ports.fetchPeerCardsMany.mockResolvedValue(new Map([[BODY, { nickname: 'Ann' }]]));
  warmPeerCards([ANN]);
  await recall(didNamed('other'), nobody);
  await vi.runAllTimersAsync();
  expect(ports.saveCard).not.toHaveBeenCalled();
  warmPeerCards([ANN]);
  await vi.runAllTimersAsync();
  expect(ports.saveCard).toHaveBeenCalledOnce();
  await recall(ME, nobody);
  warmPeerCards([ANN]);
  await vi.runAllTimersAsync();
  expect(ports.saveCard).toHaveBeenCalledTimes(2);
});

test('a line for others waits for the name of somebody unknown, and does without it offline', async () => {
  const { lookUpNameForOthers, ports } = setUp();
  ports.fetchPeerCardsMany.mockRejectedValueOnce(new Error('offline'));
  expect(await lookUpNameForOthers(ANN)).toBe('aaa…aaa');
  ports.fetchPeerCardsMany.mockResolvedValue(new Map([[BODY, { nickname: 'Ann' }]]));
  expect(await lookUpNameForOthers(ANN)).toBe('Ann');
});

test('nobody is asked for twice in half a minute, even when that failed', async () => {
  const { warmPeerCards, ensureFresh, getPeerCard, ports } = setUp();
  ports.fetchPeerCardsMany.mockRejectedValueOnce(new Error('offline'));
  warmPeerCards([ANN, NOBODY]);
  await vi.advanceTimersByTimeAsync(29_999);
  warmPeerCards([ANN]);
  ensureFresh(BODY, ANN);
  expect(ports.fetchPeerCardsMany).toHaveBeenCalledOnce();
  expect(ports.resolvePeerCard).not.toHaveBeenCalled();

  await vi.advanceTimersByTimeAsync(1);
  ports.resolvePeerCard.mockResolvedValue({ nickname: 'Ann' });
  ensureFresh(BODY, ANN);
  warmPeerCards([ANN]);
  await vi.advanceTimersByTimeAsync(0);
  expect(ports.fetchPeerCardsMany).toHaveBeenCalledOnce();
  expect(getPeerCard(ANN)).toMatchObject({ nickname: 'Ann' });
});

test.each<[string, PeerCard, PeerCard]>([
  [
    'without a nickname keeps the known one',
    { username: 'a2' },
    { nickname: 'Ann', username: 'a2' },
  ],
  ['with an empty nickname clears it', { nickname: '' }, { nickname: '' }],
  ['that says nothing changes nothing', {}, { nickname: 'Ann', username: 'ann' }],
])('a card %s', async (_, fetched, kept) => {
  const { ensureFresh, cardSnapshot, ports } = setUp();
  for (const card of [{ nickname: 'Ann', username: 'ann' }, fetched]) {
    ports.resolvePeerCard.mockResolvedValueOnce(card);
    ensureFresh(BODY, ANN);
    await vi.advanceTimersByTimeAsync(30_000);
  }
  expect(cardSnapshot(BODY)).toEqual(kept);
});
