import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { createAnnouncedJoinState } from './announced-joins';

const [ANN, BEN, CAT, DAN] = ['a', 'b', 'c', 'd'].map((digit) =>
  canonicalDid(digit.repeat(32)),
) as [Did, Did, Did, Did];

test('a join is announced once, and none from before the first look', async () => {
  const stored = new Map<string, unknown>();
  const kvGet = vi.fn(async (key: string) => stored.get(key));
  const ports = {
    kvGet,
    kvSet: async (key: string, value: unknown) => void stored.set(key, value),
  };
  const joins = createAnnouncedJoinState(ports);
  await Promise.all([
    ...[
      joins.baselineAnnouncedJoins(ANN, 'g', [BEN]),
      joins.baselineAnnouncedJoins(ANN, 'g', [CAT]),
    ],
    ...[joins.markAnnouncedJoin(ANN, 'g', DAN), joins.markAnnouncedJoin(BEN, 'g', CAT)],
  ]);

  const { hasAnnouncedJoin } = createAnnouncedJoinState(ports);
  const asked = [BEN, CAT, DAN].map((member) =>
    hasAnnouncedJoin(ANN, 'g', canonicalDid(member.toUpperCase())),
  );
  expect(await Promise.all(asked)).toEqual([true, false, true]);
  expect(await hasAnnouncedJoin(BEN, 'g', CAT)).toBe(true);
  await joins.forgetAnnouncedJoin(ANN, 'g', BEN);
  expect(await createAnnouncedJoinState(ports).hasAnnouncedJoin(ANN, 'g', BEN)).toBe(false);
  // `hasAnnouncedJoin` must fail if the list of announced members can't be read. Otherwise all of
  // them would be announced again.
  kvGet.mockRejectedValueOnce(new Error('locked'));
  await expect(hasAnnouncedJoin(ANN, 'g', BEN)).rejects.toThrow('locked');
});
