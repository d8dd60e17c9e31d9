import { beforeEach, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { noteClockRejection, resetServerClock, serverTimeNow } from '@/core/server-clock';
import { playStores, refuse } from './servers-fixture';
import { postSignedRead } from './signed-request';

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  resetServerClock();
});

const replay = refuse.bind(null, 401, 'ERR_REPLAY_SUSPECTED');

test('a phone with a wrong clock asks the servers of its build, and signs with the right time', async () => {
  configureBuild({ NAME_BASE_URL: 'http://localhost', PROVER_BASE_URL: 'http://127.0.0.1' });
  const serverNow = () => Date.now() - 120_000;
  vi.stubGlobal('fetch', async (url: string, { body }: { body?: string }) => {
    const isLate = body && Math.abs(JSON.parse(body).time - serverNow()) > 60_000;
    const reply = isLate ? replay() : Response.json({ from: url });
    reply.headers.set('Date', new Date(serverNow()).toUTCString());
    return reply;
  });
  const read = () =>
    postSignedRead('x', 'http://store', '/v1/x', () => ({ time: serverTimeNow() }));
  expect(await read()).toEqual({ from: 'http://store/v1/x' });
});

test.each([
  { name: 'refused for its time, it is signed anew', answers: [replay(), {}], sent: [1, 2] },
  { name: 'but once only', answers: [replay(), replay(), {}], sent: [1, 2], status: 401 },
  {
    name: 'and not for anything else',
    answers: [refuse(403, 'ERR_GRANT_INVALID')],
    sent: [1],
    status: 403,
  },
  {
    name: 'nor when that has not helped before',
    answers: [replay()],
    sent: [1],
    status: 401,
    hopeless: true,
  },
])('a signed read: $name', async ({ answers, sent, status, hopeless }) => {
  if (hopeless) noteClockRejection();
  const { asked } = playStores(() => answers.shift() ?? {});
  let time = 0;
  const read = postSignedRead('x', 'http://store', '/v1/x', () => ({ time: ++time }));
  if (status) await expect(read).rejects.toMatchObject({ status });
  else expect(await read).toEqual({});
  expect(asked.map(({ body }) => body.time)).toEqual(sent);
});
