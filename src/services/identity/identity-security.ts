import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import {
  deriveContentKey,
  deriveHintKey,
  type KeyPair,
  openHint,
  sealBackup,
  sealHint,
  signPayload,
  wipeAccountIk,
} from '@/services/crypto';
import { did16 } from '@/services/e2ee/device-signer';
import type { releaseUsername } from '@/services/name/name-gateway';
import type * as Store from '@/services/store/account-calls';
import {
  bytesToB64,
  concatU8,
  hexToB64,
  hexToBytes,
  toHex,
  u64BE,
  utf8,
} from '@/services/store/bytes';
import type { OidcKind } from './account-seed';
import {
  type Credential,
  type GatePorts,
  oidcCredential,
  oidcGateInput,
  recoverWrapKey,
  type ShareReadPorts,
  type Wallet,
  walletCredential,
} from './credential';
import type { createDeviceEnrollment } from './device-enrollment';
import type { getPasswordHint, putPasswordHint } from './password-hint';
import {
  type createRecovery,
  isPasswordRequired,
  NO_HINT,
  openRecovered,
  type RecoveredKey,
} from './recovery';
import type { BackupGating } from './store-gating';
import type * as Threshold from './threshold-client';
import type { resolveThresholdNodes } from './threshold-discovery';
import type { ZkMaterial } from './zk-material';

/** Before each attempt to remove the backup. */
const PURGE_PAUSES_MS = [0, 500, 1000, 2000];
const RELEASE_TIMEOUT_MS = 4000;

/** A fresh sign-in: whoever merely holds the phone may do none of this. */
export type ReauthCredential =
  | { kind: 'oidc'; jwt: string; oidcKind: OidcKind; iss: string; material: ZkMaterial }
  | ({ kind: 'wallet' } & Wallet);

export interface BackupPasswordChange {
  oldPassword: string;
  /** Null switches the two-step password off. */
  newPassword: string | null;
  hint?: string;
}

type SecurityPorts = GatePorts &
  ShareReadPorts &
  Pick<
    typeof Store,
    | 'storeGetAccountIK'
    | 'storeRevokeDID'
    | 'storeGetBackup'
    | 'storePutBackup'
    | 'storeDeleteBackup'
  > &
  Pick<
    ReturnType<typeof createRecovery>,
    'recoverOidcIdentity' | 'recoverWalletIdentity' | 'buildStoreWriteGating'
  > &
  Pick<ReturnType<typeof createDeviceEnrollment>, 'revokeDeviceWithIk'> & {
    THRESHOLD_NODES: readonly Threshold.ThresholdNode[];
    resolveThresholdNodes: typeof resolveThresholdNodes;
    getPasswordHint: typeof getPasswordHint;
    putPasswordHint: typeof putPasswordHint;
    releaseUsername: typeof releaseUsername;
    serverTimeNow(): number;
    t(text: string): string;
    sleep?(ms: number): Promise<void>;
  };

/** What only the owner of an identity may do with it. */
export function createIdentitySecurity({ sleep = pause, ...ports }: SecurityPorts) {
  const credentialOf = (reauth: ReauthCredential): Credential =>
    reauth.kind === 'oidc'
      ? oidcCredential(gateInputOf(reauth), ports)
      : walletCredential(reauth, ports);

  const anotherAccount = () => new Error(ports.t('该登录方式当前对应另一个账号'));

  /** One credential has one backup: that of the identity that was made with it last. */
  function assertBackupOwner(reauth: ReauthCredential, salt: string, did: Did): void {
    if (!isSameIdentity(credentialOf(reauth).didFor(salt), did)) throw anotherAccount();
  }

  /** The key is gone when the task ends, however it ends. */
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

  async function reauthWrapKey(reauth: ReauthCredential, nodes: Threshold.ThresholdNode[]) {
    const credential = credentialOf(reauth);
    const gate = await credential.openGate('read');
    const wrapKey = await recoverWrapKey(ports, nodes, gate);
    return { wrapKey, gating: gate.gating, index: credential.index };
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

  async function purgeBackupAfterRevoke(index: string, gating: BackupGating): Promise<void> {
    let reason: unknown;
    for (const ms of PURGE_PAUSES_MS) {
      if (ms > 0) await sleep(ms);
      try {
        const isDeleted = await ports.storeDeleteBackup({ index, gating });
        await ports.putPasswordHint(index, NO_HINT, gating);
        console.log('[revoke] 云端备份已清理,deleted:', isDeleted);
        return;
      } catch (error) {
        reason = error instanceof Error ? error.message : error;
        console.warn('[revoke] 清理云端备份失败:', reason);
      }
    }
    throw new Error(`${ports.t('清理云端备份失败，请检查网络后重试注销')}(${reason})`);
  }

  async function releaseUsernameAfterRevoke(): Promise<void> {
    const warn = logFailure('[revoke] 释放用户名失败(忽略):');
    const result = await ports.releaseUsername(RELEASE_TIMEOUT_MS).catch(warn);
    if (result?.ok === false) warn(result.reason);
  }

  return {
    /** Ends the identity for everybody. May be repeated until nothing of it is left on the servers. */
    revokeDid: (reauth: ReauthCredential, did: Did, password = ''): Promise<void> =>
      withAccountKey(reauth, password, async ({ ik, salt, gating, index }) => {
        if (!isSameIdentity(credentialOf(reauth).didFor(salt), did)) {
          if ((await ports.storeGetAccountIK(did)).valid) throw anotherAccount();
          console.log(
            '[revoke] 备份属于同一凭证的另一个账号,本账号早已注销 → 不动 store,只做本机收尾',
          );
          return;
        }
        const writeGating = await ports.buildStoreWriteGating(reauth, gating);
        const account = await ports.storeGetAccountIK(did).catch(() => undefined);
        if (account?.valid === false) {
          console.log('[revoke] 墓碑已在(上一轮注销的重试),跳过 RevokeDID,直接清理备份');
        } else {
          await sendRevocation(ik, did);
        }
        await purgeBackupAfterRevoke(index, writeGating);
        await releaseUsernameAfterRevoke();
      }),

    /** Null when there is none, or none that can be read. */
    async fetchPasswordHint(reauth: ReauthCredential): Promise<string | null> {
      const nodes = await ports.resolveThresholdNodes(ports.THRESHOLD_NODES);
      if (nodes.length === 0) return null;
      const { wrapKey, gating, index } = await reauthWrapKey(reauth, nodes);
      const { found, enabled, hintEnc } = await ports.getPasswordHint(index, gating);
      if (!found || !enabled || !hintEnc?.length) return null;
      try {
        return openHint(deriveHintKey(wrapKey), toHex(hintEnc), index);
      } catch {
        return null;
      }
    },

    /** Seals the backup anew. The shares of its wrap key stay as they are. */
    async rekeyBackup(
      reauth: ReauthCredential,
      did: Did,
      { oldPassword, newPassword, hint = '' }: BackupPasswordChange,
    ): Promise<void> {
      const nodes = await ports.resolveThresholdNodes(ports.THRESHOLD_NODES);
      if (nodes.length === 0) throw new Error('未配置门限网络,无法设置两步验证');
      const { wrapKey, gating, index } = await reauthWrapKey(reauth, nodes);
      const backup = await ports.storeGetBackup({ index, gating });
      if (!backup) throw new Error('store 无该身份的加密备份(无法改口令)');

      const { ik, salt } = open(wrapKey, backup, oldPassword);
      try {
        assertBackupOwner(reauth, salt, did);
        const writeGating = await ports.buildStoreWriteGating(reauth, gating);
        const sealed = sealBackup(ik, salt, deriveContentKey(wrapKey, newPassword ?? ''));
        const blobs = { encBlob: hexToB64(sealed.encBlob), encSalt: hexToB64(sealed.encSalt) };
        await ports.storePutBackup(did, { index, blobs, gating: writeGating });
        const record =
          newPassword === null
            ? NO_HINT
            : { hintEnc: hexToBytes(sealHint(deriveHintKey(wrapKey), hint, index)), enabled: true };
        await ports.putPasswordHint(index, record, writeGating);
      } finally {
        wipeAccountIk(ik);
      }
    },

    /** `signerPub` names the device that has to go. */
    revokeDevice: (
      reauth: ReauthCredential,
      did: Did,
      signerPub: string,
      password = '',
    ): Promise<void> =>
      withAccountKey(reauth, password, async ({ ik, salt }) => {
        assertBackupOwner(reauth, salt, did);
        await ports.revokeDeviceWithIk(ik, did, signerPub);
      }),
  };

  function open(wrapKey: Uint8Array, backup: Store.BackupBlobs, password: string) {
    try {
      return openRecovered(wrapKey, backup, password);
    } catch (error) {
      throw isPasswordRequired(error) ? new Error(ports.t('当前密码不正确')) : error;
    }
  }
}

const gateInputOf = ({ material, jwt, oidcKind, iss }: ReauthCredential & { kind: 'oidc' }) =>
  oidcGateInput(material, jwt, oidcKind, iss);

const isSameIdentity = (one: Did, other: Did): boolean =>
  didHex(one).toLowerCase() === didHex(other).toLowerCase();

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
