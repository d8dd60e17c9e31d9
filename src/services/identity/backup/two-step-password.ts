import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import {
  deriveContentKey,
  deriveHintKey,
  openHint,
  sealBackup,
  sealHint,
  wipeAccountIk,
} from '@/services/crypto';
import { recoverWrapKey } from '@/services/identity/credential';
import {
  credentialOf,
  isBackupOf,
  otherAccount,
  type ReauthCredential,
} from '@/services/identity/reauth';
import type * as Store from '@/services/store/account-calls';
import { hexToB64, toHex } from '@/services/store/bytes';
import type { getPasswordHint, PasswordHintRecord, putPasswordHint } from './password-hint';
import {
  type createRecovery,
  isPasswordRequired,
  NO_HINT,
  openRecovered,
  opensBackup,
} from './recovery';
import { resolveThresholdNodes } from './threshold-discovery';

export interface BackupPasswordChange {
  oldPassword: string;
  /** Null turns the two-step password off. */
  newPassword: string | null;
  hint?: string;
}

export type TwoStepPorts = Pick<typeof Store, 'storeGetBackup' | 'storeRenewBackup'> &
  Pick<ReturnType<typeof createRecovery>, 'buildStoreWriteGating'> & {
    getPasswordHint: typeof getPasswordHint;
    putPasswordHint: typeof putPasswordHint;
    t(text: string): string;
  };

/** Sets the password that protects a backup, and stores a hint for users who forget it. */
export function createTwoStepPassword(ports: TwoStepPorts) {
  function open(wrapKey: Uint8Array, backup: Store.BackupBlobs, password: string) {
    try {
      return openRecovered(wrapKey, backup, password);
    } catch (error) {
      if (!isPasswordRequired(error)) throw error;
      throw new CodedError('ERR_WRONG_PASSWORD', ports.t('当前密码不正确'));
    }
  }

  return {
    /** Returns null if there is no hint, or if it can't be decrypted. */
    async fetchPasswordHint(reauth: ReauthCredential): Promise<string | null> {
      const nodes = await resolveThresholdNodes();
      if (nodes.length === 0) return null;
      const credential = credentialOf(reauth);
      const { index } = credential;
      const gate = await credential.openGate('read');
      const { found, enabled, hintEnc } = await ports.getPasswordHint(index, gate.gating);
      if (!found || !enabled || !hintEnc?.length) return null;
      const hintIn = (wrapKey: Uint8Array): string | null => {
        try {
          return openHint(deriveHintKey(wrapKey), toHex(hintEnc), index);
        } catch {
          return null;
        }
      };
      const fits = (wrapKey: Uint8Array) => hintIn(wrapKey) !== null;
      return hintIn(await recoverWrapKey(nodes, gate, fits));
    },

    /** Encrypts the backup again with the new password. The shares of its key don't change. */
    async rekeyBackup(
      reauth: ReauthCredential,
      did: Did,
      { oldPassword, newPassword, hint = '' }: BackupPasswordChange,
    ): Promise<void> {
      const nodes = await resolveThresholdNodes();
      if (nodes.length === 0) throw new Error('未配置门限网络,无法设置两步验证');
      const credential = credentialOf(reauth);
      const { index } = credential;
      const gate = await credential.openGate('read');
      const { gating } = gate;
      const backup = await ports.storeGetBackup({ index, gating });
      if (!backup) {
        throw new CodedError('ERR_NOTHING_KEPT', 'store 无该身份的加密备份(无法改口令)');
      }

      // The new password may already be set, if an earlier attempt succeeded but its answer was
      // lost. Another device may also have turned the password off. So the old password, the new
      // one and none are tried.
      const passwordFor = (key: Uint8Array) =>
        [oldPassword, newPassword ?? '', ''].find((password) => opensBackup(backup, password)(key));
      const fits = (key: Uint8Array) => passwordFor(key) !== undefined;
      const wrapKey = await recoverWrapKey(nodes, gate, fits);
      const { ik, salt } = open(wrapKey, backup, passwordFor(wrapKey) ?? oldPassword);
      try {
        if (!isBackupOf(did, credential, salt)) throw otherAccount(ports);
        const writeGating = await ports.buildStoreWriteGating(reauth, gating);
        const sealed = sealBackup(ik, salt, deriveContentKey(wrapKey, newPassword ?? ''));
        const blobs = { encBlob: hexToB64(sealed.encBlob), encSalt: hexToB64(sealed.encSalt) };
        const putHint = (record: PasswordHintRecord) =>
          ports.putPasswordHint(index, record, writeGating);
        // The hint is written before the backup. If writing it fails, the user sees an error, and
        // the old password must still be valid.
        if (newPassword !== null) {
          const hintEnc = hexToBytes(sealHint(deriveHintKey(wrapKey), hint, index));
          await putHint({ hintEnc, enabled: true });
        }
        await ports.storeRenewBackup({ index, blobs, gating: writeGating }, gating);
        if (newPassword === null) {
          await putHint(NO_HINT).catch(logFailure('[two-factor] 口令提示删除失败(忽略):'));
        }
      } finally {
        wipeAccountIk(ik);
      }
    },
  };
}
