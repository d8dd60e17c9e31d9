import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';

interface SocialRestorePorts {
  restoreContactsFromStore(
    did: Did,
    blocked: Promise<readonly Did[]>,
    isStillCurrent: () => Promise<boolean>,
  ): Promise<void>;
  hydrateMyProfileFromServer(did: Did): Promise<unknown>;
  hydratePrivacyPrefs(did: Did): Promise<unknown>;
}

interface RestoreOptions {
  /** Whether the identity is still the one that uses this device. */
  isCurrentAccount(): Promise<boolean>;
  /** The list of blocked DIDs, which may still be on its way. */
  blockedSnapshot: Promise<readonly Did[]>;
}

/** Brings back from the store what belongs to an identity, after each sign-in and start. */
export function createSocialRestore(ports: SocialRestorePorts) {
  return {
    /** What can't be restored now stays as it is on this device. */
    async restoreSocialFromStore(
      did: Did,
      { isCurrentAccount, blockedSnapshot }: RestoreOptions,
    ): Promise<void> {
      if (!(await isCurrentAccount())) return;
      await ports
        .restoreContactsFromStore(did, blockedSnapshot, isCurrentAccount)
        .catch(logFailure('[restore] 联系人/屏蔽恢复失败(保留本地):'));

      if (!(await isCurrentAccount())) return;
      await ports
        .hydrateMyProfileFromServer(did)
        .catch(logFailure('[restore] 我的资料恢复失败(忽略):'));

      if (!(await isCurrentAccount())) return;
      await ports.hydratePrivacyPrefs(did).catch(logFailure('[restore] 隐私偏好恢复失败(忽略):'));
    },
  };
}
