import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { createMediaCrypto } from '@/services/call-media/media-crypto';
import { createMmsDistributor, type MmsDistributorPorts, type Rekey } from './mms-distributor';
import { createRekeyCoalescer, REKEY_COALESCE_MS } from './rekey-coalescer';

const didOf = (digit: string) => canonicalDid(digit.repeat(32));
const [SELF, ANN, BEN, CAT] = [didOf('a'), didOf('b'), didOf('c'), didOf('d')];
const MMS = new Uint8Array(32).fill(7);
const NO_SIGNATURE = new Uint8Array();

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp(changes: Partial<MmsDistributorPorts> = {}) {
  const keys = new Map<string, number | undefined>();
  const keyProvider = {
    setKey: vi.fn(async (identity: string, _key: Uint8Array, index?: number) => {
      keys.set(identity, index);
    }),
  } as unknown as NonNullable<ReturnType<MmsDistributorPorts['keyProvider']>>;
  const direct = { sendRekey: vi.fn(async (_did: string, _rekey: Rekey) => {}) };
  const broadcast = { broadcastRekey: vi.fn(async (_group: string, _rekey: Rekey) => {}) };
  const ports = {
    selfDid: SELF,
    meetingIdStr: 'ABEiM0RVZneImaq7zN3u_w',
    meetingId: new Uint8Array(16).fill(1),
    hostDid: () => SELF,
    originGroupId: 'group',
    crypto: createMediaCrypto(),
    keyProvider: () => keyProvider,
    ...{ direct, broadcast },
    signer: { signRekey: async () => NO_SIGNATURE, verifyRekey: async () => true },
    onEvent: vi.fn(),
    ...changes,
  };
  return { ...ports, direct, broadcast, keys, distributor: createMmsDistributor(ports) };
}

test('a burst of people costs one new secret, which goes to the group and to each of the others', async () => {
  const { distributor, direct, broadcast, keys, onEvent } = setUp();
  await distributor.seedInitialMms(MMS);
  direct.sendRekey.mockRejectedValueOnce(new Error('offline'));
  distributor.admit(ANN, 'group');
  distributor.admit(BEN, 'direct');
  distributor.admit(CAT, 'direct');
  distributor.admit(CAT, 'direct');
  expect(distributor.pendingRekeys()).toBe(3);
  await vi.advanceTimersByTimeAsync(REKEY_COALESCE_MS);

  expect(broadcast.broadcastRekey).toHaveBeenCalledOnce();
  expect(direct.sendRekey.mock.calls.map(([to]) => to)).toEqual([BEN, CAT]);
  const sent = {
    kind: 'rekeyed',
    generation: 1,
    recipients: 3,
    directSent: 1,
    directFailed: [BEN],
  };
  expect(onEvent).toHaveBeenCalledWith(sent);
  expect(distributor.currentMms()).toBe(direct.sendRekey.mock.calls[1]?.[1].mms);
  expect(keys).toEqual(new Map([ANN, BEN, CAT, SELF].map((owner) => [owner, 1])));
});

test.each<[string, Partial<MmsDistributorPorts>]>([
  ['without a group for its members', { originGroupId: undefined }],
  [
    'that cannot be signed',
    { signer: { signRekey: async () => Promise.reject('no'), verifyRekey: async () => true } },
  ],
  [
    'that the group does not get',
    { broadcast: { broadcastRekey: async () => Promise.reject('no') } },
  ],
  ['without a secret to repeat', { rotationEnabled: false }],
])('a rekey %s changes nothing', async (_name, changes) => {
  const { distributor, direct, onEvent } = setUp(changes);
  distributor.admit(ANN, 'group');
  distributor.admit(BEN, 'direct');
  await distributor.flush();
  expect(onEvent).toHaveBeenCalledWith(expect.objectContaining({ kind: 'rekey-rolled-back' }));
  expect(direct.sendRekey).not.toHaveBeenCalled();
  expect(distributor.generation()).toBe(0);
});

test('only the host changes who gets the secret, and only they may ask for it again', () => {
  const guest = setUp({ hostDid: () => ANN }).distributor;
  guest.admit(BEN, 'direct');
  expect(guest.roster()).toEqual([]);

  const { distributor, onEvent } = setUp();
  distributor.onKeyReq(BEN);
  expect(onEvent).toHaveBeenCalledWith({ kind: 'keyreq-denied', peerDid: BEN });
  distributor.setRoster([SELF, BEN].map((did) => ({ did, channel: 'direct' })));
  expect(distributor.roster()).toEqual([{ did: BEN, channel: 'direct' }]);
  distributor.onKeyReq(BEN);
  distributor.evict(BEN);
  distributor.onKeyReq(BEN);
  expect(distributor.pendingRekeys()).toBe(2);
});

const REKEY = { meetingId: 'ABEiM0RVZneImaq7zN3u_w', mms: MMS, generation: 2, ts: 1 };

test.each<[string, Partial<MmsDistributorPorts>, Did, Partial<Rekey>]>([
  ['of another meeting', {}, ANN, { meetingId: 'other' }],
  ['while the host is unknown', { hostDid: () => undefined }, ANN, {}],
  ['of somebody else', {}, BEN, {}],
  [
    'with a false signature',
    { signer: { signRekey: async () => NO_SIGNATURE, verifyRekey: async () => false } },
    ANN,
    {},
  ],
  ['that is no newer', {}, ANN, { generation: 1 }],
  ['that cannot be installed', {}, ANN, { mms: new Uint8Array(3) }],
])('a received rekey %s is refused', async (_name, changes, sender, rekey) => {
  const { distributor } = setUp({ hostDid: () => ANN, ...changes });
  await distributor.seedInitialMms(MMS.slice(), 1);
  const result = await distributor.applyInboundRekey(sender, { ...REKEY, ...rekey }, NO_SIGNATURE);
  expect(result).toEqual({ applied: false, reason: expect.any(String) });
  expect(distributor.generation()).toBe(1);
});

test('takes the newer secret of the host, or any while it has none', async () => {
  const { distributor } = setUp({ hostDid: () => ANN });
  const first = { ...REKEY, generation: 0 };
  expect(await distributor.applyInboundRekey(ANN, first, NO_SIGNATURE)).toEqual({ applied: true });
  expect(await distributor.applyInboundRekey(ANN, REKEY, NO_SIGNATURE)).toEqual({ applied: true });
  expect(distributor.generation()).toBe(2);
});

test('gives everybody in the room a key, from the moment in which there is a room', async () => {
  let isInRoom = false;
  const inside = setUp();
  const { distributor, keys } = setUp({
    keyProvider: () => (isInRoom ? inside.keyProvider() : undefined),
  });
  await distributor.seedInitialMms(MMS, 3);
  expect(await distributor.reinjectCurrent()).toBe(false);
  isInRoom = true;
  expect(await distributor.reinjectCurrent()).toBe(true);
  expect([...inside.keys]).toEqual([[SELF, 3]]);

  distributor.setParticipants([ANN, BEN]);
  await vi.advanceTimersByTimeAsync(0);
  expect([...inside.keys.keys()]).toEqual([SELF, ANN, BEN]);
  inside.keys.clear();
  distributor.setParticipants([BEN, ANN, SELF]);
  await vi.advanceTimersByTimeAsync(0);
  expect(inside.keys.size + keys.size).toBe(0);
});

test('what comes while a batch runs is the next batch, also after a failure', async () => {
  const batches: string[][] = [];
  let end = () => {};
  const coalescer = createRekeyCoalescer({
    maxBatch: 2,
    async run(batch) {
      batches.push(batch);
      await new Promise<void>((_, reject) => {
        end = () => reject(new Error('offline'));
      });
    },
  });
  for (const trigger of ['a', 'b', 'a', 'c']) coalescer.add(trigger);
  await vi.advanceTimersByTimeAsync(REKEY_COALESCE_MS);
  expect(batches).toEqual([['a', 'b']]);
  await vi.advanceTimersByTimeAsync(REKEY_COALESCE_MS);
  expect(coalescer.pendingCount()).toBe(1);
  end();
  await vi.advanceTimersByTimeAsync(0);
  expect(batches).toEqual([['a', 'b'], ['c']]);
});
