import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { PullCursor } from '@/services/store/stored-messages';
import { createPullCursors } from './pull-cursors';

const cursor = (senderSeq: string): PullCursor => ({
  hlc: `${'A'.repeat(14)}==`,
  senderDeviceId: `${'A'.repeat(22)}==`,
  senderSeq,
});

const AA = 'aa'.repeat(16);
const ANN = canonicalDid(AA);

function setUp(stored: Record<string, unknown> = {}) {
  const kv = new Map(Object.entries(stored));
  const store = {
    get: vi.fn(async (key: string) => kv.get(key) ?? null),
    set: async (key: string, value: unknown) => void kv.set(key, value),
    remove: async (key: string) => void kv.delete(key),
    keysWithPrefix: async (prefix: string) =>
      [...kv.keys()].filter((key) => key.startsWith(prefix)),
    removeMany: async (keys: string[]) => {
      for (const key of keys) kv.delete(key);
    },
  };
  return { kv, store, ...createPullCursors({ kv: () => store }) };
}

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

test('a pull goes on where the last one got to', async () => {
  const { withCursor, store } = setUp();
  const pull = (nextCursor?: PullCursor) => {
    const step = vi.fn(async () => ({ nextCursor }));
    return withCursor(ANN, '01', step).then(() => step.mock.lastCall);
  };
  expect(await pull(cursor('1'))).toEqual([undefined]);
  expect(await pull()).toEqual([cursor('1')]);
  await expect(withCursor(ANN, '01', () => Promise.reject(new Error('x')))).rejects.toThrow('x');
  expect(await pull(cursor('2'))).toEqual([cursor('1')]);
  store.get.mockRejectedValueOnce(new SyntaxError());
  expect(await pull()).toEqual([undefined]);
  expect(await pull()).toEqual([cursor('2')]);
});

test('cursors of no identity go to the first that asks', async () => {
  const { kv, store, loadCursor } = setUp({
    'chat.cursor.v1.01': cursor('1'),
    'chat.cursor.v1.bb.01': cursor('2'),
    'chat.cursor.v1.bb.01.keyscan': {},
    'chat.held.v1.bb.01': 1,
    'chat.cursors-reviewed.v1': true,
    [`chat.seq.v1.${'0a'.repeat(32)}`]: 1,
    [`chat.seq.v1.${'0a'.repeat(16)}`]: 1,
  });
  store.get.mockRejectedValueOnce(new Error('locked'));
  expect(await loadCursor(ANN, '01')).toBeUndefined();
  expect(await loadCursor(ANN, '01')).toEqual(cursor('1'));
  expect([...kv.keys()].sort()).toEqual([
    `chat.cursor.v1.${AA}.01`,
    'chat.cursor.v1.bb.01',
    'chat.cursor.v1.bb.01.keyscan',
    `chat.seq.v1.${'0a'.repeat(16)}`,
  ]);
});

test('a damaged cursor is never used', async () => {
  const { loadCursor } = setUp({
    [`chat.cursor.v1.${AA}.02`]: cursor('2'),
    [`chat.cursor.v1.${AA}.03`]: { ...cursor('3'), senderSeq: {} },
  });
  expect(await loadCursor(ANN, '02')).toEqual(cursor('2'));
  expect(await loadCursor(ANN, '03')).toBeUndefined();
});

test('an identity takes its cursors along, and what was kept of talks that are its alone', async () => {
  const { kv, clearCursorsForDid } = setUp({
    [`chat.cursor.v1.${AA}.01`]: 1,
    'chat.hlc.v1.01': 1,
    'chat.hlc.v1.02': 1,
    'push.bind.state.v1.01': 1,
    'push.bind.state.v1.02': 1,
    'push.bind.state.v1.03': 1,
    'push.devtag.v1.01': 1,
    'push.devtag.v1.never pulled': 1,
    [`chat.cursor.v1.${AA}.02.keyscan.03`]: 1,
    [`chat.held.v1.${AA}.01`]: 1,
    [`chat.cursor.v1.${AA}b.01`]: 1,
  });
  await clearCursorsForDid(ANN, ['03']);
  expect([...kv.keys()]).toEqual([
    'chat.hlc.v1.01',
    'push.bind.state.v1.03',
    'push.devtag.v1.01',
    `chat.cursor.v1.${AA}b.01`,
  ]);
});
