import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { AccountSyncScope } from '@/services/wire/gen/common-v1-message';
import { createOwnDeviceNotices } from './own-device-notices';

test('only what changed for the signed-in identity is told, and only to itself', async () => {
  const body = 'a'.repeat(32);
  const did = canonicalDid(body);
  let own: DeviceSession | null = { did } as DeviceSession;
  const sendPlaintext = vi.fn(async () => null);
  const { sendAccountSyncNotice, sendPrivacyLeave } = createOwnDeviceNotices({
    account: { session: () => own },
    sendPlaintext,
  });

  const scope = AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS;
  await sendAccountSyncNotice(canonicalDid(body.toUpperCase()), scope);
  expect(sendPlaintext.mock.calls).toEqual([[did, Uint8Array.of(10, 1, 1), { messageType: 31 }]]);

  const code = 'ERR_ACCOUNT_SYNC_OWNER';
  await expect(sendAccountSyncNotice(canonicalDid('b'.repeat(32)), scope)).rejects.toMatchObject({
    code,
  });
  own = null;
  const leave = sendPrivacyLeave(did, 'c'.repeat(32), 'd'.repeat(64));
  await expect(leave).rejects.toMatchObject({ code });
  expect(sendPlaintext).toHaveBeenCalledOnce();
});
