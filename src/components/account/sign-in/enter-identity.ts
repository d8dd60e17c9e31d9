import { router } from 'expo-router';
import { logFailure } from '@/lib/errors';
import type { AccountEntry } from '@/services/account/account-list';
import type { FoundSession } from '@/services/auth/already-registered';
import { refreshDeviceActive, saveDeviceSession } from '@/services/e2ee/device-session';
import { login } from '@/state/chats';
import { setTwoFactorEnabled } from '@/state/two-factor';

type Entry = Pick<AccountEntry, 'method' | 'owner' | 'walletId'>;

/** Signs in with an identity that was recovered, or whose keys this phone still had. */
export async function enterIdentity(found: FoundSession, entry: Entry): Promise<void> {
  const { did, session, hasPassword } = found;
  await saveDeviceSession(session, { strict: true });
  if (hasPassword !== undefined) {
    await setTwoFactorEnabled(did, hasPassword).catch(logFailure('[login] 保存两步验证标记失败:'));
  }
  login(entry.method, did, entry.owner, entry.walletId);
  void refreshDeviceActive();
  router.replace('/sync');
}
