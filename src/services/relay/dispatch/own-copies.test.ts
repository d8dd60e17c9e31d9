import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { createOwnCopies } from './own-copies';

const PEER = canonicalDid('02'.repeat(16));

test('what another own device wrote is fetched once, and again where that failed', async () => {
  const session = aDeviceSession();
  const pullPeer = vi.fn(async () => true);
  const account = { session: () => session, sameAccount: () => true };
  const { fetchFor } = createOwnCopies({ account, pullPeer });
  const confirmed = [
    { deviceHex: session.deviceId, seq: 9 },
    { deviceHex: 'ab'.repeat(16), seq: 4 },
  ];

  pullPeer.mockRejectedValueOnce(new Error('no store'));
  await expect(fetchFor(PEER, confirmed)).rejects.toThrow();
  expect(await fetchFor(PEER, confirmed)).toBe(true);
  expect(await fetchFor(PEER, confirmed)).toBe(false);
  expect(pullPeer).toHaveBeenCalledTimes(2);
});
