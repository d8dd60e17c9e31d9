import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { wait } from '@/lib/wait';
import { createDbQueue } from './create-db-queue';
import {
  boostDbKey,
  boostNewConvIfPeerBoosted,
  boostPeerDb,
  isDbKeyBoosted,
  registerPeerConvResolver,
  unboostPeerDb,
} from './db-boost';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const take = (ms: number) => () => wait(ms, new AbortController().signal);

function setUp() {
  const dbWrite = createDbQueue();
  const done: string[] = [];
  const add = (name: string, key?: string) =>
    dbWrite(async () => {
      await take(10)();
      done.push(name);
    }, key);
  return { dbWrite, done, add };
}

test('runs one task at a time, and goes on after one that fails', async () => {
  const { dbWrite, done, add } = setUp();
  add('first');
  const failures = [
    dbWrite(() => Promise.reject(new Error('rejects'))),
    dbWrite(() => {
      throw new Error('throws');
    }),
  ].map((task) => task.catch(({ message }) => message));
  const last = dbWrite(async () => [...done]);
  await vi.advanceTimersByTimeAsync(10);
  expect(await Promise.all(failures)).toEqual(['rejects', 'throws']);
  expect(await last).toEqual(['first']);
});

test.each([
  { boost: 'lasts', durationMs: 30_000, order: ['running', 'boosted', 'older', 'newer'] },
  { boost: 'has ended', durationMs: 5, order: ['running', 'older', 'boosted', 'newer'] },
])('a task whose boost $boost runs in its order', async ({ boost, durationMs, order }) => {
  const { done, add } = setUp();
  boostDbKey(boost, durationMs);
  add('running');
  add('older', 'somebody');
  add('boosted', boost);
  add('newer');
  await vi.advanceTimersByTimeAsync(100);
  expect(done).toEqual(order);
});

test('a boost is never shortened', () => {
  boostDbKey('caller', 20_000);
  boostDbKey('caller', 5_000);
  vi.advanceTimersByTime(19_999);
  expect(isDbKeyBoosted('caller')).toBe(true);
  vi.advanceTimersByTime(1);
  expect(isDbKeyBoosted('caller')).toBe(false);
});

test('the boost of a peer includes the conversation, also one that is made later', () => {
  registerPeerConvResolver((did) => (did === 'did:a' ? 'conversation' : null));
  const boosted = () => ['did:a', 'conversation', 'later'].filter(isDbKeyBoosted);
  boostPeerDb('did:a');
  boostNewConvIfPeerBoosted('did:a', 'later');
  boostNewConvIfPeerBoosted('did:b', 'never');
  expect(boosted()).toEqual(['did:a', 'conversation', 'later']);
  expect(isDbKeyBoosted('never')).toBe(false);
  unboostPeerDb('did:a');
  expect(boosted()).toEqual(['later']);
});

test('tells of tasks that ran or waited long', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { dbWrite } = setUp();
  dbWrite(take(1500), 'peer');
  dbWrite(take(900));
  dbWrite(take(900));
  dbWrite(take(1));
  await vi.advanceTimersByTimeAsync(4000);
  expect(warn.mock.calls.flat()).toEqual([
    '[db-slow] run=1500ms wait=0ms owner=peer',
    '[db-slow] run=1ms wait=3300ms owner=none',
  ]);
});
