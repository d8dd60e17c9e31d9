import { expect, test, vi } from 'vitest';
import { ServiceError } from '@/services/http/service-error';
import { createSfuDirectory } from './sfu-discovery';

const NOW = 1_700_000_000_000;

function setUp(relays = ['a', 'b']) {
  let now = NOW;
  vi.spyOn(console, 'warn').mockReturnValue();
  const postProto = vi.fn(
    async (_relay: string, _path: string, _body: object): Promise<object> => ({}),
  );
  const directory = createSfuDirectory({
    getRelayRestUrlsRanked: async () => relays,
    postProto: postProto as never,
    now: () => now,
  });
  const pass = (ms: number) => {
    now += ms;
  };
  return { ...directory, postProto, pass };
}

test('asks one relay after another, and shares and keeps what the first one says', async () => {
  const { get, postProto, pass } = setUp();
  postProto.mockRejectedValueOnce(new ServiceError('ERR_TIMEOUT', 'late'));
  const [first, second] = await Promise.all([get({ limit: 500 }), get()]);
  expect(first).toBe(second);
  expect(first).toEqual({ candidates: [], rejected: [], ttlSeconds: 0 });
  expect(postProto.mock.calls.map(([relay, , body]) => [relay, body])).toEqual([
    ['a', { limit: 50 }],
    ['b', { limit: 50 }],
  ]);

  pass(4999);
  await get();
  expect(postProto).toHaveBeenCalledTimes(2);
  pass(1);
  await get({ limit: 0 });
  expect(postProto.mock.lastCall?.[2]).toEqual({ limit: 1 });
});

test('neither a relay that says nothing nor one that knows nothing holds anybody up', async () => {
  const { get, postProto } = setUp(['silent', 'new', 'c']);
  postProto.mockReturnValueOnce(new Promise(() => {})).mockResolvedValueOnce({});
  postProto.mockResolvedValueOnce({ sfus: [{ peer_id: '', record: '' }] });
  expect((await get()).rejected).toHaveLength(1);
});

test('a name without end holds nobody up', async () => {
  const { get, postProto } = setUp();
  const peer_id = Buffer.alloc(200_000, 7).toString('base64');
  postProto.mockResolvedValueOnce({ sfus: [{ peer_id, record: 'WgA=' }] });
  const { rejected } = await get();
  expect(rejected).toMatchObject([{ reason: 'peer_id_undecodable' }]);
});

test('fails when no relay answers, and then asks again', async () => {
  const { get, postProto } = setUp();
  postProto.mockRejectedValueOnce(new Error('a')).mockRejectedValueOnce(new Error('b'));
  await expect(get()).rejects.toThrow('b');
  await get();
  await expect(setUp([]).get()).rejects.toMatchObject({ code: 'ERR_UPSTREAM' });
});

test('forgets what another network said, even if it only says so later', async () => {
  const { get, invalidate, isFresh, postProto } = setUp(['a']);
  const asked = get();
  invalidate();
  await expect(asked).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  expect(isFresh()).toBe(false);
  await get();
  expect(postProto).toHaveBeenCalledTimes(2);
});
