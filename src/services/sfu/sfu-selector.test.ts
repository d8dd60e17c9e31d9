import { expect, test, vi } from 'vitest';
import { createSfuSelector, scoreCandidate } from './sfu-selector';

const candidateOf = (peerId: string) => ({ peerId, wsUrl: '', apiUrl: peerId, region: 'eu' });
const CANDIDATES = ['a', 'b', 'c'].map(candidateOf);
const IDLE = { livekit_up: true, accepting: true, participants: 0, cpu: 0 };

/**
 * Simulates three media servers: `a` has the fewest participants, `c` the most. `answers` changes
 * what they report.
 */
function setUp(answers: Record<string, object | Error> = {}) {
  let now = 1_700_000_000_000;
  vi.spyOn(console, 'warn').mockReturnValue();
  const httpGetJson = vi.fn(async (peerId: string) => {
    const answer = answers[peerId] ?? {};
    if (answer instanceof Error) throw answer;
    return { ...IDLE, participants: peerId.charCodeAt(0), ...answer };
  });
  const selector = createSfuSelector({
    httpGetJson,
    now: () => now,
    stopwatch: () => 0,
  });
  const pass = (ms: number) => {
    now += ms;
  };
  const selected = async (forNewMeeting?: boolean) =>
    (await selector.select(CANDIDATES, { forNewMeeting }))?.peerId;
  return { ...selector, selected, httpGetJson, pass };
}

test.each([
  ['half a load', { cpu: 0.5 }, 35],
  ['half a load in percent', { cpu: 50 }, 35],
  ['more than all', { cpu: 150 }, 60],
  ['less than nothing', { cpu: -1 }, 10],
  ['25 people', { participants: 25 }, 15],
  ['fewer people than none', { participants: -1000 }, 10],
  ['another region', { region: 'us' }, 90],
  ['nothing', { cpu: undefined }, Number.MAX_VALUE],
])('scores a server that tells of %s', (_, told, score) => {
  const stat = { ...IDLE, ...told } as typeof IDLE;
  expect(scoreCandidate({ rttMs: 10, stat, candidate: { region: 'eu' } }, 'eu')).toBe(score);
});

test('looks anew which servers run once one has failed', async () => {
  const answers: Parameters<typeof setUp>[0] = {};
  const { selected, expire } = setUp(answers);
  expect(await selected()).toBe('a');
  answers.a = new Error('down');
  expect(await selected()).toBe('a');
  expire();
  expect(await selected()).toBe('b');
});

test('picks the best that runs and takes the meeting, and prefers others to one that failed', async () => {
  const { selected, reportFailure, pass, httpGetJson } = setUp({ a: { accepting: false } });
  expect(await selected()).toBe('b');
  expect(await selected(false)).toBe('a');
  reportFailure('b');
  expect(await selected()).toBe('c');
  pass(1);
  reportFailure('c');
  expect(await selected()).toBe('b');
  pass(1);
  reportFailure('b');
  expect(await selected()).toBe('c');
  pass(300_000);
  expect(await selected()).toBe('b');
  expect(httpGetJson).toHaveBeenCalledTimes(3);
  pass(300_000);
  await selected();
  expect(httpGetJson).toHaveBeenCalledTimes(6);
});

test('measures anew when nobody answered, and after a change of network', async () => {
  const answers: Record<string, Error> = { a: new Error(), b: new Error(), c: new Error() };
  const { selected, invalidate } = setUp(answers);
  expect(await selected()).toBeUndefined();
  for (const { peerId } of CANDIDATES) delete answers[peerId];
  expect(await selected()).toBe('a');

  invalidate();
  const measured = selected();
  invalidate();
  await expect(measured).rejects.toThrow('SFU probe network changed');
});
