import type { Did } from '@/lib/did';
import { CodedError, hasCode, logFailure } from '@/lib/errors';
import { deriveContentKey, type KeyPair, openBackup, wipeAccountIk } from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type * as Devices from '@/services/e2ee/device-session';
import type { OidcKind } from '@/services/identity/account-seed';
import {
  type Credential,
  type OpenGate,
  oidcCredential,
  oidcGateInput,
  recoverWrapKey,
  type Wallet,
  walletCredential,
} from '@/services/identity/credential';
import type { createDeviceEnrollment } from '@/services/identity/device-enrollment';
import { unfinishedShares } from '@/services/identity/registration/unfinished-shares';
import type { BackupGating } from '@/services/identity/store-gating';
import type { ZkMaterial } from '@/services/identity/zk-material';
import type * as Store from '@/services/store/account-calls';
import { b64ToHex } from '@/services/store/bytes';
import { findOlderKey, type ShareHash } from './older-key';
import type { OidcGateInput, ThresholdNode } from './threshold-client';
import { resolveThresholdNodes } from './threshold-discovery';

export interface WalletRecoveryInput extends Wallet {
  password?: string;
}

/** An account key that was restored from its backup. The caller must wipe the key after use. */
export interface RecoveredKey {
  ik: KeyPair;
  salt: string;
  /** `gating` proves that the user may read the backup, `index` is the backup's name in base64. */
  gating: BackupGating;
  index: string;
}

/**
 * The result of signing in. Null means that the credential has no identity yet. In the following
 * cases, the store may be wrong, and a registration would destroy an identity that exists. So the
 * user has to agree first:
 *
 * - "unregistered": there is a backup, but the store doesn't know the identity in it.
 * - "missing": there is no backup, but the threshold nodes have the key of one.
 *
 * If there is a `session`, the caller must save it, because it holds this device's keys for the
 * identity.
 */
export type RecoveryOutcome =
  | null
  | 'revoked'
  | 'unregistered'
  | 'missing'
  | {
      did: Did;
      session: DeviceSession;
      /** Whether the backup has a two-step password. Undefined if no backup was read. */
      hasPassword?: boolean;
    };

/**
 * The proof that the user has the wallet or account of a sign-in that has found no identity. The
 * registration that follows uses it to look for a backup from another phone, so that the user
 * needn't sign with the wallet again. It may replace only `old` and `shares`.
 */
interface ProofWithoutIdentity {
  index: string;
  gate: OpenGate;
  /** The backup of a revoked or never registered identity. */
  old?: { did: Did; backup: Store.BackupBlobs };
  /** The key shares on the threshold nodes if there is no backup. */
  shares: ShareHash[];
}

type RecoveryPorts = Pick<typeof Store, 'storeGetBackup' | 'storeGetAccountIK'> &
  Pick<
    typeof Devices,
    | 'deviceSessionForDid'
    | 'isDeviceOfThisInstallation'
    | 'isSignedIn'
    | 'publishDevice'
    | 'recoverSuspendedDevice'
    | 'selfDeviceState'
  > &
  Pick<ReturnType<typeof createDeviceEnrollment>, 'buildFirstDevice' | 'revokeSupersededDevice'> & {
    cacheRemarkPdk(accountIk: KeyPair, did: Did): Promise<void>;
    t(text: string): string;
  };

/**
 * Restores identities from their backups. The user needs the wallet or the Google or Apple account
 * that belongs to the identity, and the two-step password if one is set.
 */
export function createRecovery(ports: RecoveryPorts) {
  let proof: ProofWithoutIdentity | undefined;
  /**
   * The identities that this phone was creating when their creation failed. The next attempt doesn't
   * end the list: it may be for another account, or fail before it has replaced the first backup.
   */
  const unfinished = new Set<Did>();

  function forgetReadGate(index: string): void {
    if (proof?.index === index) proof = undefined;
  }

  class NeedPasswordError extends Error {
    override name = 'NeedPasswordError';

    constructor() {
      super(ports.t('需要两步验证密码'));
    }
  }

  function open(wrapKey: Uint8Array, backup: Store.BackupBlobs, password: string) {
    try {
      return openRecovered(wrapKey, backup, password);
    } catch (error) {
      throw isPasswordRequired(error) ? new NeedPasswordError() : error;
    }
  }

  async function findNodes(nobody: string): Promise<ThresholdNode[]> {
    const nodes = await resolveThresholdNodes();
    if (nodes.length === 0) throw new Error(nobody);
    return nodes;
  }

  async function recoverIdentity(credential: Credential, password = ''): Promise<RecoveredKey> {
    const nodes = await findNodes('未配置门限节点，无法恢复');
    const gate = await credential.openGate('read');
    const request = { index: credential.index, gating: gate.gating };
    const backup = await ports.storeGetBackup(request);
    if (!backup) {
      throw new CodedError('ERR_NOTHING_KEPT', 'store 无该身份的加密备份（GetBackup 未命中）');
    }
    const wrapKey = await recoverWrapKey(nodes, gate, opensBackup(backup, password));
    return { ...open(wrapKey, backup, password), ...request };
  }

  /**
   * Whether this phone has made the backup whose key the threshold nodes have, and was closed before
   * it registered the identity.
   */
  async function isUnfinished(
    { index }: Credential,
    nodes: readonly ThresholdNode[],
    gate: OpenGate,
  ): Promise<boolean> {
    const own = await unfinishedShares(index);
    return own.length > 0 && (await findOlderKey(nodes, gate, own)).length === 0;
  }

  async function recoverSession(credential: Credential, password = ''): Promise<RecoveryOutcome> {
    const nodes = await findNodes('未配置门限网络，无法登录');
    const gate = await credential.openGate('read');
    const request = { index: credential.index, gating: gate.gating };
    const backup = await ports.storeGetBackup(request);
    if (!backup) {
      const own = await unfinishedShares(credential.index);
      const shares = await findOlderKey(nodes, gate, own);
      proof = { index: credential.index, gate, shares };
      return shares.length > 0 ? 'missing' : null;
    }

    const wrapKey = await recoverWrapKey(nodes, gate, opensBackup(backup, password));
    const { ik, salt } = open(wrapKey, backup, password);
    try {
      const did = credential.didFor(salt);
      const { accountIkPub, valid } = await ports.storeGetAccountIK(did);
      if (!valid) {
        proof = { index: credential.index, gate, old: { did, backup }, shares: [] };
        // The backup of a revoked or unregistered identity isn't deleted here: the store may be
        // wrong, or another phone may just be registering the identity.
        if (accountIkPub) return 'revoked';
        const isOwn = unfinished.has(did) || (await isUnfinished(credential, nodes, gate));
        return isOwn ? null : 'unregistered';
      }
      forgetReadGate(credential.index);
      // The identity exists, so its creation only seemed to fail. If the store ever denies that, the
      // user must be warned before a new identity replaces this one's backup.
      unfinished.delete(did);
      const session = await recoverDevice(ik, did);
      await ports.cacheRemarkPdk(ik, did).catch(logFailure('[zklogin] 账号数据密钥缓存失败:'));
      return { did, session, hasPassword: password !== '' };
    } finally {
      wipeAccountIk(ik);
    }
  }

  /**
   * Returns the device keys that this phone still has for the identity, if they can be used again.
   * Otherwise registers the phone as a new device.
   */
  async function recoverDevice(accountIk: KeyPair, did: Did): Promise<DeviceSession> {
    const suspended = await ports.recoverSuspendedDevice(did);
    if (suspended) return suspended;
    const previous = await ports.deviceSessionForDid(did);
    if (previous && (await isResting(previous))) return previous;
    const { firstDevice, session } = await ports.buildFirstDevice(accountIk, did);
    const isPublished = await ports.publishDevice(session, firstDevice);
    await ports.revokeSupersededDevice(accountIk, did, previous?.signerPub, isPublished);
    return session;
  }

  /**
   * Whether the phone can sign in again with the device keys that it has for an identity: they are
   * from this installation of the app, the store still accepts them, and the identity isn't the one
   * in use. New keys couldn't decrypt the messages that wait for the old ones. For the identity in
   * use, the phone always gets new keys, because the old ones may be damaged.
   */
  async function isResting(device: DeviceSession): Promise<boolean> {
    if (ports.isSignedIn(device.did)) return false;
    if (!(await ports.isDeviceOfThisInstallation(device.did))) return false;
    return (await ports.selfDeviceState(device)) === 'registered';
  }

  return {
    NeedPasswordError,

    proofWithoutIdentity: (index: string) => (proof?.index === index ? proof : undefined),

    /**
     * Forgets the proof from the last sign-in. Call this as soon as the account or wallet that was
     * used has an identity, because the proof gives access to that identity's account key.
     */
    forgetReadGate,

    /**
     * Remembers which identity this phone is creating, in case its creation fails. Call this
     * without an argument when the identity exists.
     */
    noteUnfinished(did?: Did): void {
      if (did) unfinished.add(did);
      else unfinished.clear();
    },

    /**
     * Restores the account key from its backup, for example to certify or revoke a device with it.
     */
    recoverOidcIdentity: async (input: OidcGateInput, password?: string): Promise<RecoveredKey> =>
      recoverIdentity(oidcCredential(input), password),

    recoverWalletIdentity: async ({
      password,
      ...wallet
    }: WalletRecoveryInput): Promise<RecoveredKey> =>
      recoverIdentity(walletCredential(wallet), password),

    /** Makes this phone a device of the identity. `iss` is used if the token names no issuer. */
    recoverOidcSession: async (
      material: ZkMaterial,
      idToken: string,
      kind: OidcKind,
      iss: string,
      password?: string,
    ): Promise<RecoveryOutcome> =>
      recoverSession(oidcCredential(oidcGateInput(material, idToken, kind, iss)), password),

    recoverWalletSession: async ({
      password,
      ...wallet
    }: WalletRecoveryInput): Promise<RecoveryOutcome> =>
      recoverSession(walletCredential(wallet), password),

    /**
     * Returns the proof for changing the backup. A wallet's signature for reading doesn't allow
     * writing, so the user has to sign again.
     */
    async buildStoreWriteGating(
      credential: { kind: 'oidc' } | ({ kind: 'wallet' } & Wallet),
      readGating: BackupGating,
    ): Promise<BackupGating> {
      if (credential.kind !== 'wallet') return readGating;
      return (await walletCredential(credential).openGate('write')).gating;
    },
  };
}

/** Store this record to remove the hint for the two-step password. */
export const NO_HINT = { hintEnc: new Uint8Array(), enabled: false };

export function openRecovered(
  wrapKey: Uint8Array,
  { encBlob, encSalt }: Store.BackupBlobs,
  password = '',
): { ik: KeyPair; salt: string } {
  const sealed = { encBlob: b64ToHex(encBlob), encSalt: b64ToHex(encSalt) };
  return openBackup(sealed, deriveContentKey(wrapKey, password));
}

/** Returns a function that tells whether a key and the password decrypt the backup. */
export const opensBackup =
  (backup: Store.BackupBlobs, password = '') =>
  (wrapKey: Uint8Array): boolean => {
    try {
      wipeAccountIk(openRecovered(wrapKey, backup, password).ik);
      return true;
    } catch (error) {
      if (!isPasswordRequired(error)) throw error;
      return false;
    }
  };

/**
 * Whether a backup couldn't be decrypted, because its password is missing or wrong, or its key is
 * wrong.
 */
export const isPasswordRequired = (error: unknown): boolean => hasCode(error, 'DECRYPT_FAILED');
