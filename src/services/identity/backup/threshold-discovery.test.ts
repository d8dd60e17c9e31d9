import { beforeEach, expect, test, vi } from 'vitest';
import { __clearSrvCache, resolveSrv, resolveThresholdNodes } from './threshold-discovery';

const CONFIGURED = [{ baseUrl: 'https://fallback.example', shareIndex: 1 }];

beforeEach(() => {
  __clearSrvCache();
  vi.spyOn(console, 'warn').mockReturnValue();
});

const records = (...data: string[]) => ({
  Status: 0,
  Answer: [
    { type: 1, data: '10 5 443 a.example.' },
    ...data.map((text) => ({ type: 33, data: text })),
  ],
});

/** Sets the answers of the DNS resolvers, in the order in which they are asked. */
function answer(...replies: (object | Error)[]) {
  const ask = vi.fn(async (..._request: Parameters<typeof fetch>) => {
    const reply = replies.shift() ?? new Error('nobody there');
    if (reply instanceof Error) throw reply;
    return Response.json(reply);
  });
  vi.stubGlobal('fetch', ask);
  return ask;
}

test('shares follow the order of the records', async () => {
  answer(
    records(
      '20 0 443 c.example.',
      '10 5 443 b.example',
      '10 60 8443 z.example.',
      '10 5 443 a.example.',
    ),
  );
  expect(await resolveThresholdNodes(CONFIGURED, '_t._tcp.example')).toEqual([
    { baseUrl: 'https://z.example:8443', shareIndex: 1 },
    { baseUrl: 'https://a.example', shareIndex: 2 },
    { baseUrl: 'https://b.example', shareIndex: 3 },
    { baseUrl: 'https://c.example', shareIndex: 4 },
  ]);
});

test.each([
  ['no reply', new Error('offline')],
  ['a name that is unknown', { Status: 3 }],
  [
    'no usable record',
    records(
      '10 443 a.example',
      '1 1 0 a.example',
      '1 1 65536 a.example',
      'x 1 443 a.example',
      '1 1 443 .',
    ),
  ],
])('the second resolver stands in for the first: %s', async (_case, reply) => {
  const ask = answer(reply, records('1 1 443 b.example'));
  expect(await resolveSrv('name')).toMatchObject([{ host: 'b.example' }]);
  expect(await resolveSrv('another name')).toMatchObject([{ host: 'b.example' }]);
  expect(ask).toHaveBeenCalledTimes(2);

  __clearSrvCache();
  answer(reply, reply);
  expect(await resolveThresholdNodes(CONFIGURED, 'name')).toEqual(CONFIGURED);
});

test('a resolver has four seconds', async () => {
  vi.useFakeTimers();
  vi.stubGlobal(
    'fetch',
    (_url: string, { signal }: RequestInit) =>
      new Promise((_resolve, reject) => signal?.addEventListener('abort', reject)),
  );
  const resolved = resolveSrv('name');
  await vi.advanceTimersByTimeAsync(8000);
  vi.useRealTimers();
  expect(await resolved).toBeNull();
});

test('without a name nobody is asked', async () => {
  const ask = answer();
  expect(await resolveThresholdNodes(CONFIGURED, '')).toEqual(CONFIGURED);
  expect(ask).not.toHaveBeenCalled();
});
