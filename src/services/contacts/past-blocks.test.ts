import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { SettingsBlob } from '@/services/account/account-settings';
import { createPastBlocks } from './past-blocks';

const didOf = (digit: string) => canonicalDid(digit.repeat(32));
const [ME, OTHER_ME, ANN, BEN] = [didOf('0'), didOf('1'), didOf('a'), didOf('b')] as const;
const MINUTE = 60_000;
const BLOCK = { from: 100 * MINUTE, until: 200 * MINUTE };

function setUp(stored: SettingsBlob = {}) {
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
    });
  return { shared, readAccountSettings, newDevice };
}

test('each device learns when somebody was blocked, and hides nothing from before or after', async () => {
  const { shared, newDevice } = setUp({ other: 'setting' });
  const [phone, tablet] = [newDevice(), newDevice()];
  // The request to end the block is repeated after a lost answer.
  for (const _ of [1, 2]) await phone.notePastBlock(ME, ANN, BLOCK.from);
  expect(shared.blob).toMatchObject({ other: 'setting', pastBlocks: [BLOCK] });

  await tablet.loadPastBlocks(ME);
  // The writer's clock can be a minute off.
  const isHidden = (minute: number) => tablet.wasBlockedAt(ANN, minute * MINUTE);
  expect([99, 101, 103, 197, 199, 200].map(isHidden)).toEqual([
    ...[false, false, true],
    ...[true, false, false],
  ]);
  expect(tablet.wasBlockedAt(BEN, 150 * MINUTE)).toBe(false);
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
  await phone.notePastBlock(ME, BEN, 1);
  expect(shared.blob).toBeNull();
});
