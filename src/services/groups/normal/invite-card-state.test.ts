import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { createInviteCardState } from './invite-card-state';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));

function setUp(stored = new Map<string, unknown>(), now = Date.now) {
  const kvGet = vi.fn(async (key: string) => stored.get(key) ?? null);
  const kvSet = async (key: string, value: unknown) => void stored.set(key, value);
  return { stored, kvGet, ...createInviteCardState({ kvGet, kvSet, now }) };
}

test('cards stay as they were left, each identity for itself', async () => {
  const cards = setUp();
  await cards.hydrateInviteCardUsed(ANN);
  await Promise.all([
    ...[cards.markInviteCardUsed(ANN, rowId('m1')), cards.markInviteCardUsed(ANN, rowId('m2'))],
    ...[
      cards.markInviteCardRevoked(ANN, rowId('m3')),
      cards.markInviteCardRevoked(BEN, rowId('m4')),
    ],
  ]);
  // An invitation that was used, or whose application waits for the owner, can't be marked as
  // revoked.
  await cards.submitInviteApplication(ANN, 'G', rowId('m5'), async () => {});
  await Promise.all(['m1', 'm5'].map((card) => cards.markInviteCardRevoked(ANN, rowId(card))));

  const again = setUp(cards.stored);
  const shown = () =>
    ['m1', 'm2', 'm3', 'm4', 'm5'].map((card) =>
      again.inviteCardUsed(rowId(card)) ? 'used' : again.inviteCardLocalStatus(rowId(card)),
    );
  await again.hydrateInviteCardUsed(ANN);
  expect(shown()).toEqual(['used', 'used', 'revoked', 'open', 'pending']);
  await again.hydrateInviteCardUsed(BEN);
  expect(shown()).toEqual(['open', 'open', 'open', 'revoked', 'open']);
  again.kvGet.mockRejectedValue(new Error('locked'));
  await expect(again.markInviteCardUsed(ANN, rowId('m3'))).rejects.toThrow('locked');
});

test('an application goes out once, until the owner has decided', async () => {
  const cards = setUp();
  const request = vi.fn().mockRejectedValueOnce(new Error('offline'));
  const apply = () => cards.submitInviteApplication(ANN, 'G', undefined, request);
  const check = vi.fn(async (): Promise<(() => boolean) | null> => null);
  const settle = () => cards.settlePendingInviteApplication(ANN, 'g', check);

  await expect(apply()).rejects.toThrow('offline');
  await settle();
  expect(check).not.toHaveBeenCalled();
  await Promise.all([apply(), apply(), settle()]);
  await apply();
  expect(request).toHaveBeenCalledTimes(2);

  check.mockResolvedValueOnce(() => false);
  await settle();
  expect(await cards.hasPendingInviteApplication(ANN, 'g')).toBe(true);
  check.mockResolvedValueOnce(() => true);
  await settle();
  expect(await cards.hasPendingInviteApplication(ANN, 'g')).toBe(false);
});

test('whoever hears nothing for a day can apply once more', async () => {
  const begun = Date.now();
  let now = begun;
  const cards = setUp(undefined, () => now);
  await cards.hydrateInviteCardUsed(ANN);
  await cards.submitInviteApplication(ANN, 'G', rowId('m1'), async () => {});
  const standsAfter = async (hours: number) => {
    now = begun + hours * 3_600_000;
    return [
      await cards.hasPendingInviteApplication(ANN, 'g'),
      cards.inviteCardLocalStatus(rowId('m1')),
    ];
  };
  expect(await standsAfter(23)).toEqual([true, 'pending']);
  expect(await standsAfter(25)).toEqual([false, 'open']);
  // Even after a day, the app still checks whether the owner has accepted the application.
  const check = vi.fn(async () => null);
  await cards.settlePendingInviteApplication(ANN, 'g', check);
  expect(check).toHaveBeenCalledOnce();
});
