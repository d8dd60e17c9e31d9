import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import * as persist from '@/state/persist';
import { putGroupKey } from './group-keyring';
import { noteOwedRotation, sealingGroupKey } from './owed-rotation';

vi.mock('@/state/persist', async (original) => {
  const real = await original<typeof persist>();
  return { ...real, kvGet: vi.fn(real.kvGet) };
});

test('nothing is encrypted for a group while it is unknown whether a removal is unfinished', async () => {
  const [did, groupId] = [canonicalDid('a1'.repeat(16)), 'b2'.repeat(16)];
  await putGroupKey(did, groupId, 0, new Uint8Array(32).fill(7));
  await noteOwedRotation(did, groupId);
  expect(await sealingGroupKey(did, groupId)).toBeNull();
  const read = vi.mocked(persist.kvGet).getMockImplementation();
  vi.mocked(persist.kvGet).mockImplementation(async (key) => {
    if (key.startsWith('group-rotation.')) throw new Error('database is locked');
    return read?.(key);
  });
  await expect(sealingGroupKey(did, groupId)).rejects.toThrow('database is locked');
});
