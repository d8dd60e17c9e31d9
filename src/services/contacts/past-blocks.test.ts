import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { SettingsBlob } from '@/services/account/account-settings';
import { createPastBlocks } from './past-blocks';

const didOf = (digit: string) => canonicalDid(digit.repeat(32));
const [ME, OTHER_ME, ANN, BEN] = [didOf('0'), didOf('1'), didOf('a'), didOf('b')] as const;
const MINUTE = 60_000;
const BLOCK = { from: 100 * MINUTE, until: 200 * MINUTE };

function setUp(stored: SettingsBlob = {}, skewMs: number | null = 0) {
  const shared = { blob: stored as SettingsBlob | null };
  const state = () => ({ ...shared, canEncrypt: shared.blob !== null, wire: {} as never });
  const updateAccountSettings = vi.fn(async (_owner, updater) => {
    const change = updater(state());
    if (change?.blob) shared.blob = change.blob;
    return state();
  });
  const readAccountSettings = vi.fn(async () => state());
  const newDevice = () =>
    createPastBlocks({
      ...{ readAccountSettings, updateAccountSettings },
      serverTimeNow: () => BLOCK.until,
      clockSkewMs: () => skewMs,
    });
  return { shared, readAccountSettings, newDevice };
}

test.each([
  { clock: 'right', skewMs: 0, shownFrom: 200 * MINUTE - 5000 },
  { clock: 'slow', skewMs: -30 * MINUTE, shownFrom: 200 * MINUTE - 5000 },
  { clock: 'unsure', skewMs: null, shownFrom: 198 * MINUTE },
])('each device hides what came during a block, with a clock that is $clock', async (row) => {
  const { shared, newDevice } = setUp({ other: 'setting' }, row.skewMs);
  const [phone, tablet] = [newDevice(), newDevice()];
  await phone.loadPastBlocks(ME);
  // The request to end the block is repeated after a lost answer. The second time, the phone's clock
  // was an hour ahead when the user lifted the block.
  for (const aheadMs of [0, 60 * MINUTE]) {
    await phone.notePastBlock(ME, ANN, BLOCK.from, BLOCK.until + (row.skewMs ?? 0) + aheadMs);
  }
  await phone.notePastBlock(ME, BEN, 0, BLOCK.until);
  expect(shared.blob).toMatchObject({ other: 'setting', pastBlocks: [{ from: BLOCK.from }] });

  await tablet.loadPastBlocks(ME);
  const times = [BLOCK.from - 1, BLOCK.from, row.shownFrom - 1, row.shownFrom];
  for (const device of [phone, tablet]) {
    const isHidden = (time: number) => device.wasBlockedAt(ANN, time);
    expect(times.map(isHidden)).toEqual([false, true, true, false]);
  }
  const isOver = (time: number) => tablet.hadBlockEnded(ANN, BLOCK.from, time);
  expect(times.map(isOver)).toEqual([false, false, false, true]);
  expect(tablet.hadBlockEnded(ANN, 300 * MINUTE, 400 * MINUTE)).toBe(false);
  expect(tablet.wasBlockedAt(BEN, 150 * MINUTE)).toBe(false);
});

test('if the end of a block isn’t noted, only what came before the store last listed it is hidden', () => {
  const phone = setUp().newDevice();
  phone.noteBlocks([{ blockedDid: ANN, createdAt: BLOCK.from }]);
  const isOver = (time: number) => phone.hadBlockEnded(ANN, BLOCK.from, time);
  expect([BLOCK.until - 1, BLOCK.until + 1].map(isOver)).toEqual([false, true]);
  expect(phone.hadBlockEnded(ANN, BLOCK.from - 1, BLOCK.until + 1)).toBe(false);
});

test('unreadable settings stop nothing, and never count for another identity', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const block = { did: 'a'.repeat(32), ...BLOCK };
  const { shared, readAccountSettings, newDevice } = setUp({ pastBlocks: [null, {}, block] });
  const phone = newDevice();
  await phone.loadPastBlocks(ME);
  readAccountSettings.mockRejectedValue(new Error('offline'));
  await phone.loadPastBlocks(ME);
  expect(phone.wasBlockedAt(ANN, 150 * MINUTE)).toBe(true);
  await phone.loadPastBlocks(OTHER_ME);
  expect(phone.wasBlockedAt(ANN, 150 * MINUTE)).toBe(false);

  shared.blob = null;
  await phone.notePastBlock(ME, BEN, 1, 2);
  expect(shared.blob).toBeNull();
});
