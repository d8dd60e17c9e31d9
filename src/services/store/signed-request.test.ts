import { beforeEach, expect, test, vi } from 'vitest';
import { noteClockRejection, resetServerClock } from '@/core/server-clock';
import { playStores, refuse } from './servers-fixture';
import { postSignedRead } from './signed-request';

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  resetServerClock();
});

const replay = refuse.bind(null, 401, 'ERR_REPLAY_SUSPECTED');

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
