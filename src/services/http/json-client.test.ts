import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import '@/core/app-core';
import { configureBuild } from '@/core/build-config';
import { clockSkewMs, resetServerClock } from '@/core/server-clock';
import { httpGetJson, httpPostJson } from './json-client';
import { netMsNow } from './net-time';

/** Starts a local server that answers requests with `answer`, and returns its address. */
async function serve(answer: (request: IncomingMessage, response: ServerResponse) => void) {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const reply = (status: number, body: string) =>
  serve((_, response) => void response.writeHead(status).end(body));

const flat = { code: 'ERR_GONE', message: 'gone', trace_id: 't1' };

test('asks with a query and with a body', async () => {
  const base = await serve(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    const { accept, 'content-type': type } = request.headers;
    response.end(JSON.stringify([request.method, request.url, accept, type, body]));
  });
  const query = { a: '1', b: '', c: undefined, d: 2, e: 'x &' };
  const json = 'application/json';
  expect(await httpGetJson(`${base}/`, 'v1/x', { query })).toEqual([
    'GET',
    '/v1/x?a=1&d=2&e=x%20%26',
    json,
    null,
    '',
  ]);
  const sent = await httpPostJson(base, '/v1/x', { n: 1 });
  expect(sent).toEqual(['POST', '/v1/x', json, json, '{"n":1}']);
});

test.each(['', 'no JSON'])('a good reply with the body "%s" has no answer', async (body) => {
  await expect(httpGetJson(await reply(200, body), '/')).resolves.toBeUndefined();
});

const known = { code: 'ERR_GONE', message: 'gone', traceId: 't1' };

test.each([
  { status: 404, body: { error: flat }, get: known },
  { status: 404, body: flat, get: known },
  { status: 503, body: '<html>', get: { code: 'ERR_SERVER', message: 'HTTP 503' } },
  { status: 429, body: {}, get: { code: 'ERR_RATE_LIMITED', message: 'HTTP 429' } },
  {
    status: 400,
    body: { error: 'too long' },
    get: { code: 'ERR_BAD_REQUEST', message: 'HTTP 400' },
    post: { code: 'ERR_BAD_REQUEST', message: 'too long' },
  },
  {
    status: 400,
    body: JSON.stringify('too long'),
    get: { code: 'ERR_BAD_REQUEST', message: 'HTTP 400' },
    post: { code: 'ERR_BAD_REQUEST', message: 'too long' },
  },
])('$status with $body', async ({ status, body, get, post = get }) => {
  const base = await reply(status, typeof body === 'string' ? body : JSON.stringify(body));
  const error = { name: 'ServiceError', status };
  await expect(httpGetJson(base, '/')).rejects.toMatchObject({ ...error, ...get });
  await expect(httpPostJson(base, '/', {})).rejects.toMatchObject({ ...error, ...post });
});

test('gives up after the time-out, and counts the wait', async () => {
  const slow = await serve((_, response) => void response.writeHead(200).write('{'));
  await expect(httpGetJson(slow, '/', { timeoutMs: 100 })).rejects.toMatchObject({
    code: 'ERR_TIMEOUT',
  });
  const base = await serve(() => {});
  const before = netMsNow();
  const timeout = { code: 'ERR_TIMEOUT', status: undefined };
  await expect(httpGetJson(base, '/', { timeoutMs: 30 })).rejects.toMatchObject(timeout);
  await expect(httpPostJson(base, '/', {}, { timeoutMs: 30 })).rejects.toMatchObject(timeout);
  expect(netMsNow() - before).toBeGreaterThanOrEqual(50);
});

test('gives up on an answer that never ends', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const base = await serve((_, response) => void response.writeHead(200).write('{'));
  const { getReader } = ReadableStream.prototype;
  vi.spyOn(ReadableStream.prototype, 'getReader').mockImplementation(function (
    this: ReadableStream,
  ) {
    void vi.advanceTimersByTimeAsync(20_000);
    return getReader.call(this) as never;
  });
  await expect(httpGetJson(base, '/')).rejects.toMatchObject({ code: 'ERR_TIMEOUT' });
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('fails with a code when there is no server, or half a reply', async () => {
  const unreachable = { name: 'ServiceError', code: 'ERR_NETWORK' };
  await expect(httpGetJson('', '/')).rejects.toMatchObject(unreachable);
  await expect(httpGetJson('http://127.0.0.1:1', '/')).rejects.toMatchObject(unreachable);

  const base = await serve((_, response) => {
    response.writeHead(200, { 'Content-Length': 10 }).write('{');
    setTimeout(() => response.destroy(), 10);
  });
  await expect(httpGetJson(base, '/')).rejects.toMatchObject(unreachable);
});

test('feeds the server clock with every reply', async () => {
  resetServerClock();
  configureBuild({ PROVER_BASE_URL: 'http://localhost:9/prover' });
  const date = new Date(Date.now() - 60_000).toUTCString();
  // Two hosts of the build answer, because the clock only trusts a time on which two of them agree.
  for (const [status, host] of [
    [200, '127.0.0.1'],
    [500, 'localhost'],
  ] as const) {
    const base = await serve((_, response) => void response.writeHead(status, { date }).end());
    await httpGetJson(base.replace('127.0.0.1', host), '/').catch(() => {});
  }
  expect(clockSkewMs()).toBeGreaterThan(58_000);
  resetServerClock();
});
