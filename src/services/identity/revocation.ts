import type { Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { pause } from '@/lib/wait';
import type { notifyRemoval } from '@/services/account/pref-notice';
import { type KeyPair, signPayload, wipeAccountIk } from '@/services/crypto';
import { did16 } from '@/services/e2ee/device-signer';
import type { releaseUsername } from '@/services/name/name-gateway';
import type * as Store from '@/services/store/account-calls';
import { bytesToB64, concatU8, u64BE, utf8 } from '@/services/store/bytes';
import { removeKey } from './backup/older-key';
import type { putPasswordHint } from './backup/password-hint';
import { type createRecovery, NO_HINT, type RecoveredKey } from './backup/recovery';
import { resolveThresholdNodes } from './backup/threshold-discovery';
import type { OpenGate } from './credential';
import type { createDeviceEnrollment } from './device-enrollment';
import {
  credentialOf,
  gateInputOf,
  isBackupOf,
  otherAccount,
  type ReauthCredential,
} from './reauth';

/** Pauses before each attempt to delete a revoked identity's backup from the servers. */
const PURGE_PAUSES_MS = [0, 500, 1000, 2000];
const RELEASE_TIMEOUT_MS = 4000;
const NOTICE_MS = 3000;

export type RevocationPorts = Pick<
  typeof Store,
  'storeGetAccountIK' | 'storeRevokeDID' | 'storeDeleteBackup'
> &
  Pick<ReturnType<typeof createRecovery>, 'recoverOidcIdentity' | 'recoverWalletIdentity'> &
  Pick<ReturnType<typeof createDeviceEnrollment>, 'revokeDeviceWithIk'> & {
    putPasswordHint: typeof putPasswordHint;
    notifyRemoval: typeof notifyRemoval;
    releaseUsername: typeof releaseUsername;
    serverTimeNow(): number;
    t(text: string): string;
    sleep?(ms: number): Promise<void>;
  };

/** Revokes whole identities, or single devices of them. */
export function createRevocation({ sleep = pause, ...ports }: RevocationPorts) {
  /**
   * Restores the account key and runs a task with it. The key is wiped at the end, even after an
   * error.
   */
  async function withAccountKey(
    reauth: ReauthCredential,
    password: string,
    task: (recovered: RecoveredKey) => Promise<void>,
  ): Promise<void> {
    const recovered = await (reauth.kind === 'oidc'
      ? ports.recoverOidcIdentity(gateInputOf(reauth), password)
      : ports.recoverWalletIdentity({ ...reauth, password }));
    try {
      await task(recovered);
    } finally {
      wipeAccountIk(recovered.ik);
    }
  }

  async function sendRevocation(accountIk: KeyPair, did: Did): Promise<void> {
    const now = ports.serverTimeNow();
    const signed = concatU8(utf8('quenda:revoke-did:v1'), did16(did), u64BE(now));
    await ports.storeRevokeDID(did, {
      did: bytesToB64(did16(did)),
      timestamp: String(now),
      sigAcctIk: bytesToB64(signPayload(accountIk, signed)),
    });
  }

  async function purgeBackupAfterRevoke(index: string, open: OpenGate): Promise<void> {
    const { gating } = open;
    for (const ms of PURGE_PAUSES_MS) {
      if (ms > 0) await sleep(ms);
      try {
        const isDeleted = await ports.storeDeleteBackup({ index, gating });
        await ports.putPasswordHint(index, NO_HINT, gating);
        console.log('[revoke] 云端备份已清理,deleted:', isDeleted);
        // The key goes last: without it, a backup that is still there couldn't be told from one with
        // a two-step password.
        return removeKey(await resolveThresholdNodes(), open);
      } catch (error) {
        logFailure('[revoke] 清理云端备份失败:')(error);
      }
    }
    throw new Error(ports.t('清理云端备份失败，请检查网络后重试注销'));
  }

  async function releaseUsernameAfterRevoke(did: Did): Promise<void> {
    const warn = logFailure('[revoke] 释放用户名失败(忽略):');
    const result = await ports.releaseUsername(did, RELEASE_TIMEOUT_MS).catch(warn);
    if (result?.ok === false) warn(result.reason);
  }

  /**
   * Removes the device, then notifies it. If it can't be notified, it is removed anyway and finds
   * out later.
   */
  async function removeWithNotice(did: Did, remove: () => Promise<void>): Promise<void> {
    let removal: Promise<void> | undefined;
    const removeOnce = () => {
      removal ??= remove();
      return removal;
    };
    const notice = ports.notifyRemoval(did, removeOnce);
    await limitTime(notice, NOTICE_MS, () => new Error('no relay in time')).catch(
      logFailure('[revoke] 未能通知被移除的设备:'),
    );
    await removeOnce();
  }

  return {
    /**
     * Revokes the identity, and deletes its backup and username from the servers. Can be repeated
     * after an error.
     */
    revokeDid: (reauth: ReauthCredential, did: Did, password = ''): Promise<void> =>
      withAccountKey(reauth, password, async ({ ik, salt, index }) => {
        const credential = credentialOf(reauth);
        if (!isBackupOf(did, credential, salt)) {
          if ((await ports.storeGetAccountIK(did)).valid) throw otherAccount(ports);
          console.log(
            '[revoke] 备份属于同一凭证的另一个账号,本账号早已注销 → 不动 store,只做本机收尾',
          );
          return;
        }
        const open = await credential.openGate('write');
        const account = await ports.storeGetAccountIK(did).catch(() => undefined);
        if (account?.valid === false) {
          console.log('[revoke] 墓碑已在(上一轮注销的重试),跳过 RevokeDID,直接清理备份');
        } else {
          await sendRevocation(ik, did);
        }
        // The username is released even after an error, because the user may not try again, and
        // after signing out nobody can release it.
        await purgeBackupAfterRevoke(index, open).finally(() => releaseUsernameAfterRevoke(did));
      }).catch(async (error) => {
        if (!hasCode(error, 'ERR_NOTHING_KEPT')) throw error;
        // The backup is gone. If the identity is revoked too, an earlier attempt to revoke it may
        // have stopped right before releasing the username.
        const { accountIkPub, valid } = await ports.storeGetAccountIK(did);
        if (valid || !accountIkPub) throw error;
        await releaseUsernameAfterRevoke(did);
      }),

    /** Removes the device whose public signing key is `signerPub` from the identity. */
    revokeDevice: (
      reauth: ReauthCredential,
      did: Did,
      signerPub: string,
      password = '',
    ): Promise<void> =>
      withAccountKey(reauth, password, async ({ ik, salt }) => {
        if (!isBackupOf(did, credentialOf(reauth), salt)) {
          throw otherAccount(ports);
        }
        await removeWithNotice(did, () => ports.revokeDeviceWithIk(ik, did, signerPub));
      }),
  };
}
