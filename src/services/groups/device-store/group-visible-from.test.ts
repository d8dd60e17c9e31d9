import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createGroupVisibleFrom } from './create-group-visible-from';

const [A, B] = [canonicalDid('0a'.repeat(16)), canonicalDid('0b'.repeat(16))];
const KEY = `group-visible-from.v1.${'0a'.repeat(16)}`;

function start(stored: Record<string, unknown> = {}) {
  const kvGet = vi.fn(async (key: string) => stored[key] ?? null);
  const kvSet = vi.fn(async (key: string, value: unknown) => {
    stored[key] = value;
  });
  return { stored, kvGet, kvSet, ...createGroupVisibleFrom({ kvGet, kvSet, now: () => 100 }) };
}

test.each([
  { name: 'a new device', stored: {}, since: 100 },
  { name: 'one that an earlier version has set up', stored: { g: 30, h: 40 }, since: 30 },
  { name: 'one that knows', stored: { g: 30, device: 20 }, since: 20 },
  { name: 'one whose clock was ahead', stored: { device: 500 }, since: 100 },
])('$name tells since when it belongs to the identity', async ({ stored, since }) => {
  const groups = start({ [KEY]: stored });
  await groups.loadGroupVisibleFrom(A);
  expect(await groups.deviceSince(A)).toBe(since);
  expect(groups.stored[KEY]).toEqual({ device: since, ...stored });
});

test('a group is shown from its first marker on', async () => {
  const { stored, kvSet, ...groups } = start({ [KEY]: { old: 5, damaged: 'text' } });
  await groups.loadGroupVisibleFrom(A);
  await groups.setGroupVisibleFrom(A, 'g', 10_000);
  await groups.setGroupVisibleFrom(A, 'g', 20_000);
  expect(kvSet).toHaveBeenCalledOnce();
  expect(stored[KEY]).toEqual({ old: 5, g: 10_000 });
  // The second message may have been written after the sign-in, by somebody whose clock is behind.
  expect([5000, 7000].map((time) => groups.isBeforeVisibleFrom('g', time))).toEqual([true, false]);
  expect(groups.isBeforeVisibleFrom('unknown', 0)).toBe(false);

  await groups.setGroupVisibleFrom(B, 'g', 30);
  expect(groups.groupVisibleFrom('g')).toBe(30);
  expect(groups.groupVisibleFrom('old')).toBeUndefined();
});

test('markers that could not be read are not lost', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { stored, kvGet, ...groups } = start({ [KEY]: { old: 5, g: 6 } });
  kvGet.mockRejectedValueOnce(new Error('busy')).mockRejectedValueOnce(new Error('busy'));
  await groups.loadGroupVisibleFrom(A);
  await groups.setGroupVisibleFrom(A, 'new', 10);
  expect(stored[KEY]).toEqual({ old: 5, g: 6 });
  expect(warn).toHaveBeenCalledTimes(2);
  await groups.setGroupVisibleFrom(A, 'g', 20);
  expect(stored[KEY]).toEqual({ old: 5, g: 6, new: 10 });
  expect(groups.groupVisibleFrom('g')).toBe(6);
});

test('a marker outlasts a load that comes while it is being stored', async () => {
  const { stored, ...groups } = start();
  await groups.loadGroupVisibleFrom(A);
  await Promise.all([groups.setGroupVisibleFrom(A, 'g', 10), groups.loadGroupVisibleFrom(A)]);
  expect(groups.groupVisibleFrom('g')).toBe(10);
  await groups.setGroupVisibleFrom(A, 'h', 20);
  expect(stored[KEY]).toEqual({ g: 10, h: 20 });
});
