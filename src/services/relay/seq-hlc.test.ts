import { expect, test, vi } from 'vitest';
import { createSeqHlc } from './seq-hlc';

function setUp(stored: Record<string, unknown> = {}, now = () => 0) {
  const kv = {
    get: vi.fn(async (key: string) => stored[key] ?? null),
    set: vi.fn(async (key: string, value: unknown) => {
      stored[key] = value;
    }),
  };
  return { stored, kv, ...createSeqHlc({ kv: () => kv, now }) };
}

test('numbers rise in the order of the calls, each device for itself', async () => {
  const { nextSeq, stored } = setUp({ 'chat.seq.v1.b': 40 });
  expect(await Promise.all([nextSeq('a'), nextSeq('b'), nextSeq('a')])).toEqual([1, 41, 2]);
  expect(stored).toEqual({ 'chat.seq.v1.a': 2, 'chat.seq.v1.b': 41 });
});

test('numbers rise even if the clock is set back, or a backup restores an earlier number', async () => {
  const backup = { 'chat.seq.v1.a': 5 };
  let time = 90;
  const { nextSeq } = setUp({ ...backup }, () => time);
  expect(await nextSeq('a')).toBe(91);
  time = 80;
  expect(await nextSeq('a')).toBe(92);
  time = 100;
  expect(await setUp(backup, () => time).nextSeq('a')).toBe(101);
});

test('no number is given out twice while the store fails', async () => {
  const { nextSeq, kv, stored } = setUp({ 'chat.seq.v1.a': 5 });
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  kv.set.mockRejectedValueOnce(new Error('full'));
  expect([await nextSeq('a'), await nextSeq('a')]).toEqual([6, 7]);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();

  kv.get.mockRejectedValueOnce(new Error('locked'));
  expect(await nextSeq('a')).toBe(8);
  expect(stored['chat.seq.v1.a']).toBe(7);
});

test('a number that could not be read is not written over', async () => {
  const { nextSeq, kv } = setUp({ 'chat.seq.v1.a': 500 });
  kv.get.mockRejectedValueOnce(new Error('locked'));
  expect([await nextSeq('a'), await nextSeq('a')]).toEqual([1, 501]);
});

test.each([new SyntaxError('no JSON'), 'text', -1])(
  'starts anew after damage: %s',
  async (damage) => {
    const { nextSeq, kv, stored } = setUp();
    kv.get.mockImplementationOnce(async () => {
      if (damage instanceof Error) throw damage;
      return damage;
    });
    expect(await nextSeq('a')).toBe(1);
    expect(stored['chat.seq.v1.a']).toBe(1);
  },
);

test('a clock goes on from the store, and past what it receives', async () => {
  const { advanceSendHlc, advanceRecvHlc, stored } = setUp({ 'chat.hlc.v1.s': { l: 1000, c: 5 } });
  const sent = advanceSendHlc('s', 900);
  const received = advanceRecvHlc('s', 3000, 2, 2000);
  expect(await sent).toEqual({ l: 1000, c: 6 });
  expect(await received).toEqual({ l: 3000, c: 3 });
  expect(stored['chat.hlc.v1.s']).toEqual({ l: 3000, c: 3 });
});

test('old messages cost no write once the stored clock is past them', async () => {
  const { advanceRecvHlc, kv, stored } = setUp();
  vi.spyOn(console, 'warn').mockReturnValueOnce();
  kv.set.mockRejectedValueOnce(new Error('full'));
  for (const l of [10, 11, 12, 13]) await advanceRecvHlc('s', l, 0, 2000);
  expect(kv.set).toHaveBeenCalledTimes(2);
  expect(await advanceRecvHlc('s', 2000, 1, 2000)).toEqual({ l: 2000, c: 4 });
  expect(stored['chat.hlc.v1.s']).toEqual({ l: 2000, c: 4 });
});
