import { expect, test } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { createKeyRequestRounds } from './key-request-rounds';

const [ANN, BEN] = [canonicalDid('aa'.repeat(16)), canonicalDid('bb'.repeat(16))];

function setUp() {
  const stored = new Map<string, unknown>();
  const storage = {
    get: async (key: string) => structuredClone(stored.get(key)),
    set: async (key: string, value: unknown) => void stored.set(key, value),
    remove: async (key: string) => void stored.delete(key),
  };
  const clock = { now: 1000 };
  const asked: Did[] = [];
  const open = () => createKeyRequestRounds(storage, () => clock.now);
  const ask = async (kind: string, options: object = {}, rounds = open()) => {
    asked.length = 0;
    await rounds.round('me', {
      kind,
      targets: [ANN, BEN, ANN],
      isWanted: async () => true,
      send: async (target) => asked.push(target) > 0,
      ...options,
    });
    return [...asked];
  };
  return { stored, clock, open, ask };
}

test('everybody is asked ever more rarely, also after a restart', async () => {
  const { clock, ask } = setUp();
  const pauses: number[] = [];
  let last = clock.now;
  for (; pauses.length < 8; clock.now += 20_000) {
    if ((await ask('5', { targets: [ANN] })).length === 0) continue;
    pauses.push((clock.now - last) / 60_000);
    last = clock.now;
  }
  expect(pauses).toEqual([0, 1, 2, 4, 8, 16, 32, 60]);
  clock.now = 0;
  expect(await ask('5', { targets: [ANN] })).toEqual([ANN]);
});

test('who could not be asked, or was asked for something else, is asked at once', async () => {
  const { clock, open, ask } = setUp();
  await ask('current:join', { targets: [ANN] });
  expect(await ask('current:3', { send: async () => false })).toEqual([]);
  expect(await ask('current:3')).toEqual([BEN]);
  expect(await ask('3')).toEqual([ANN, BEN]);
  clock.now += 15_000;
  expect(await ask('current:3', { longestDelayMs: 15_000 })).toEqual([ANN, BEN]);

  await open().received('me', 3);
  expect(await ask('3', { isWanted: async () => false })).toEqual([]);
  expect(await ask('3')).toEqual([ANN, BEN]);
});

test('while nobody answers, everybody else is asked too, ever more rarely and once', async () => {
  const { clock, open, ask } = setUp();
  const others = Array.from({ length: 12 }, (_, index) =>
    canonicalDid(`${index}`.padStart(32, 'c')),
  );
  const look = () => {
    clock.now += 20_000;
    return ask('3', { others });
  };
  expect(await look()).toEqual([ANN, BEN]);
  const looks: Did[][] = [];
  for (let minute = 0; minute < 10; minute += 1) {
    const asked = [await look(), await look(), await look()].flat();
    looks.push(asked.filter((did) => others.includes(did)));
  }
  expect(looks.map(({ length }) => length)).toEqual([10, 0, 2, 0, 0, 0, 0, 0, 0, 0]);
  expect(new Set(looks.flat()).size).toBe(12);
  await open().received('me', 3);
  expect(await look()).toEqual([ANN, BEN]);
});
