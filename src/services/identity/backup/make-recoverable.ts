import { THRESHOLD_META } from '@/core/build-config';
import type { Did } from '@/lib/did';
import { CodedError, hasCode, logFailure, messageOf } from '@/lib/errors';
import {
  deriveContentKey,
  generateWrapKey,
  type KeyPair,
  sealBackup,
  shamirSplit,
} from '@/services/crypto';
import { type Credential, type OpenGate, storeShares } from '@/services/identity/credential';
import { type PaymentFlow, traceOf } from '@/services/identity/registration/registration-trace';
import {
  type BackupWriter,
  type RivalPorts,
  watchForRival,
} from '@/services/identity/registration/rival-phone';
import { forgetShares, noteShares } from '@/services/identity/registration/unfinished-shares';
import type * as Store from '@/services/store/account-calls';
import { hexToB64 } from '@/services/store/bytes';
import { shareHash } from './older-key';
import { resolveThresholdNodes } from './threshold-discovery';

const NODE_FAILED = '门限备份失败（①分片→门限），注册已中止可重试：';
const STORE_FAILED = '加密备份写入 store 失败（②enc_blob→store），注册已中止可重试：';

export type BackupPorts = RivalPorts & Pick<typeof Store, 'storePutBackup' | 'storeDeleteBackup'>;

interface NewIdentity {
  did: Did;
  accountIk: KeyPair;
  salt: string;
  credential: Credential;
  flow?: PaymentFlow | undefined;
}

/**
 * Stores the account key on the servers, so that the user can restore it with the same sign-in or
 * wallet. The key is encrypted, and the encryption key is split into shares.
 */
export async function makeRecoverable(
  ports: BackupPorts,
  { did, accountIk, salt, credential, flow }: NewIdentity,
) {
  const phase = (name: string) => traceOf(flow)('register.phase', { phase: name });
  const { k, n } = THRESHOLD_META;

  phase('threshold-discovery');
  const nodes = await resolveThresholdNodes();
  // Restoring the key needs `k` different shares, and each node stores one. With fewer, the key
  // could be stored but never restored.
  if (new Set(nodes.map(({ shareIndex }) => shareIndex)).size < k) {
    const text = `未配置门限网络${flow ? '或缺钱包签名' : ''}，无法完成可恢复注册`;
    throw new CodedError('ERR_TOO_FEW_NODES', text);
  }
  const wrapKey = generateWrapKey();
  const { encBlob, encSalt } = sealBackup(accountIk, salt, deriveContentKey(wrapKey, ''));
  const blobs = { encBlob: hexToB64(encBlob), encSalt: hexToB64(encSalt) };
  const shares = shamirSplit(wrapKey, k, n);

  phase('backup-sign');
  const open = await credential.openGate('write');
  const writer = writerFor(ports, did, credential, open);
  // With a wallet, reading the backup needs a signature of its own. Usually the wallet has made it
  // during the sign-in.
  const reader =
    open.kind === 'oidc'
      ? open
      : (ports.proofWithoutIdentity(credential.index)?.gate ?? (await credential.openGate('read')));
  const rival = watchForRival(ports, { nodes, credential, reader, writer, shares, blobs });

  phase('threshold-backup');
  // Deletes the sign-in's old backup first, because the new key shares can't decrypt it. Otherwise,
  // if the registration were interrupted, the app would think that the old backup has a password,
  // and ask for it.
  await rival.removeRemains();
  await noteShares(credential.index, shares);
  for (const node of nodes) {
    await writer.postShare(node, shares);
    await rival.yieldToBackup(node);
  }

  phase('store-backup');
  await rival.expectNoRival();
  await writer.putBackup(blobs);
  // Fails if another phone has replaced this backup with its own. This is checked before the
  // identity is registered, because registering uses up the fee that a wallet has paid.
  await rival.holdPlace();
  await forgetShares(credential.index);
  return {
    /** Throws if another attempt to register has replaced the backup with its own. */
    expectRecoverable: () => rival.holdPlace().catch(failOnlyIfTaken),

    /**
     * Lets the next attempt replace the backup, even without a new sign-in. Call this only if the
     * store has refused the identity: without the backup, nobody could restore it.
     */
    giveUpBackup(): void {
      const proof = ports.proofWithoutIdentity(credential.index);
      if (!proof) return;
      proof.old = { did, backup: blobs };
      proof.shares = shares.map(shareHash);
    },
  };
}

/**
 * Throws if another phone has replaced the new identity's backup with its own. Only logs other
 * errors: the identity exists and is paid for, so its keys must not be discarded.
 */
function failOnlyIfTaken(error: unknown): void {
  if (hasCode(error, 'ERR_OTHER_ACCOUNT')) throw error;
  logFailure('[zklogin] 注册后核对备份失败:')(error);
}

function writerFor(
  ports: BackupPorts,
  did: Did,
  { index }: Credential,
  open: OpenGate,
): BackupWriter {
  const request = { index, gating: open.gating };
  const failWith = (code: string, text: string) => (error: unknown) => {
    throw new CodedError(code, ports.t(text) + ports.t(messageOf(error)));
  };
  const nodeFailed = failWith('ERR_SHARE_NOT_KEPT', NODE_FAILED);
  const storeFailed = failWith('ERR_BACKUP_NOT_KEPT', STORE_FAILED);
  return {
    async postShare(node, shares) {
      await storeShares(open, [node], shares).catch(nodeFailed);
    },
    putBackup: (blobs) => ports.storePutBackup(did, { ...request, blobs }).catch(storeFailed),
    deleteBackup: () => ports.storeDeleteBackup(request).catch(storeFailed),
  };
}
