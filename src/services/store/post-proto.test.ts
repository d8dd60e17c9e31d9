import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { ServiceError } from '@/services/http/service-error';
import { postProto, setServiceErrorObserver } from './post-proto';

let close = () => {};
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  close();
});

/** Starts a server that gives the answers one after the other. The last one is repeated. */
async function serve(...answers: RequestListener[]) {
  const bodies: string[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    bodies.push(`${request.method} ${request.url} ${body}`);
    answers[Math.min(bodies.length, answers.length) - 1]?.(request, response);
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  close = () => {
    server.closeAllConnections();
    server.close();
  };
  return { bodies, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

const say =
  (status: number, body: string): RequestListener =>
  (_, response) =>
    void response.writeHead(status).end(body);
const good = say(200, '{"found":true}');
const silence: RequestListener = () => {};
const halfAnswer: RequestListener = (_, response) => void response.writeHead(200).write('{');
const hangUp: RequestListener = (request) => void request.socket.destroy();

async function expectFailure(asked: Promise<object>, error: object): Promise<void> {
  const observe = vi.fn();
  setServiceErrorObserver(observe);
  const failure = await asked.catch((thrown) => thrown);
  setServiceErrorObserver(null);

  expect(failure).toBeInstanceOf(ServiceError);
  expect(failure).toMatchObject(error);
  expect(observe).toHaveBeenCalledExactlyOnceWith(failure.code);
}

test('what passes is tried once more, with the same body', async () => {
  for (const trouble of [say(503, 'busy'), hangUp]) {
    const { url, bodies } = await serve(trouble, good);
    expect(await postProto(`${url}/`, '/v1/x', { n: 1 })).toEqual({ found: true });
    expect(bodies).toEqual(['POST /v1/x {"n":1}', 'POST /v1/x {"n":1}']);
    close();
  }
});

test('a store that gets too many requests is asked again until it has time', async () => {
  const busy = say(429, 'slow down');
  const { url, bodies } = await serve(busy, busy, good);
  expect(await postProto(url, '/', {})).toEqual({ found: true });
  expect(bodies).toHaveLength(3);
});

const refused = '{"error":{"code":"ERR_REPLAY_SUSPECTED","message":"old","trace_id":"t1"}}';

test.each([
  {
    name: 'a refusal',
    answer: say(401, refused),
    error: { code: 'ERR_REPLAY_SUSPECTED', message: 'old', status: 401, traceId: 't1' },
  },
  {
    name: 'a refusal that says all by itself',
    answer: say(403, '{"code":"ERR_DID_REVOKED","message":"gone"}'),
    error: { code: 'ERR_DID_REVOKED', message: 'gone', status: 403 },
  },
  { name: 'an error without a code', answer: say(500, '<html>'), error: { code: 'ERR_SERVER' } },
  {
    name: 'a page in place of an answer',
    answer: say(200, '<html>'),
    error: { code: 'ERR_NETWORK' },
  },
  {
    name: 'trouble, when it may be asked once only',
    answer: say(502, ''),
    once: true,
    error: { status: 502 },
  },
  {
    name: 'one request too many, when another server can be asked',
    answer: say(429, 'slow down'),
    signal: new AbortController().signal,
    error: { code: 'ERR_RATE_LIMITED', status: 429 },
  },
])('$name is final', async ({ answer, error, signal, once = false }) => {
  const { url, bodies } = await serve(answer);
  await expectFailure(postProto(url, '/', {}, undefined, signal, undefined, !once), error);
  expect(bodies).toHaveLength(1);
});

test.each(['silence', 'half an answer'])('%s is final when the time is up', async (what) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const runOut = () => void vi.advanceTimersByTimeAsync(300);
  const { getReader } = ReadableStream.prototype;
  vi.spyOn(ReadableStream.prototype, 'getReader').mockImplementation(function (
    this: ReadableStream,
  ) {
    runOut();
    return getReader.call(this) as never;
  });
  const { url, bodies } = await serve(what === 'silence' ? runOut : halfAnswer);

  await expectFailure(postProto(url, '/', {}, 300), { code: 'ERR_TIMEOUT', status: undefined });
  expect(bodies).toHaveLength(1);
});

test('an answer without end is broken off', async () => {
  const piece = Buffer.alloc(2 ** 20, 'a');
  const endless: RequestListener = (_, response) => {
    const more = () => {
      while (!response.destroyed && response.write(piece));
    };
    response.writeHead(200).on('drain', more);
    more();
  };
  const { url, bodies } = await serve(endless);
  await expectFailure(postProto(url, '/', {}), { code: 'ERR_ANSWER_TOO_LONG' });
  expect(bodies).toHaveLength(1);
});

test('a request that is given up ends at once', async () => {
  const { url, bodies } = await serve(silence);
  const abort = new AbortController();
  const asked = postProto(url, '/', {}, undefined, abort.signal);
  await vi.waitFor(() => expect(bodies).toHaveLength(1));
  abort.abort();
  await expect(asked).rejects.toMatchObject({ code: 'ERR_ABORTED' });
});

test('without an address nothing is sent', async () => {
  await expect(postProto('', '/v1/x', {})).rejects.toMatchObject({ code: 'ERR_NETWORK' });
});
