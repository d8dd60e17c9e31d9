import type { Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import {
  deriveContentKey,
  generateWrapKey,
  type KeyPair,
  sealBackup,
  shamirSplit,
} from '@/services/crypto';
import type * as Store from '@/services/store/account-calls';
import { hexToB64 } from '@/services/store/bytes';
import type { Credential, OpenGate } from './credential';
import { type PaymentFlow, traceOf } from './registration-trace';
import type * as Threshold from './threshold-client';
import type { resolveThresholdNodes } from './threshold-discovery';

export type BackupPorts = Pick<typeof Threshold, 'postSharesOidc' | 'postSharesWeb3'> &
  Pick<typeof Store, 'storePutBackup' | 'storeDeleteBackup'> & {
    THRESHOLD_NODES: readonly Threshold.ThresholdNode[];
    THRESHOLD_META: Threshold.ThresholdMeta;
    resolveThresholdNodes: typeof resolveThresholdNodes;
  };

interface NewIdentity {
  did: Did;
  accountIk: KeyPair;
  salt: string;
  credential: Credential;
  flow?: PaymentFlow | undefined;
}

/** Keeps the account key where its credential will find it: sealed, with the seal's key in shares. */
export async function makeRecoverable(
  ports: BackupPorts,
  { did, accountIk, salt, credential, flow }: NewIdentity,
): Promise<void> {
  const phase = (name: string) => traceOf(flow)('register.phase', { phase: name });
  const { THRESHOLD_NODES, THRESHOLD_META: meta } = ports;

  phase('threshold-discovery');
  const nodes = await ports.resolveThresholdNodes(THRESHOLD_NODES);
  // Too few of them would take the shares, but never give the key back.
  if (nodes.length < meta.k) {
    throw new Error(`未配置门限网络${flow ? '或缺钱包签名' : ''}，无法完成可恢复注册`);
  }
  const wrapKey = generateWrapKey();
  const { encBlob, encSalt } = sealBackup(accountIk, salt, deriveContentKey(wrapKey, ''));
  const shares = shamirSplit(wrapKey, meta.k, meta.n);

  phase('backup-sign');
  const open = await credential.openGate('write');
  const request = { index: credential.index, gating: open.gating };
  const storeFailed = failWith('加密备份写入 store 失败（②enc_blob→store），注册已中止可重试：');

  phase('threshold-backup');
  // What is left of a revoked identity would no longer open once a single node has a new share,
  // and then ask for a password that nobody has set.
  await ports.storeDeleteBackup(request).catch(storeFailed);
  await postShares(ports, open, { nodes, shares, meta }).catch(
    failWith('门限备份失败（①分片→门限），注册已中止可重试：'),
  );

  phase('store-backup');
  const blobs = { encBlob: hexToB64(encBlob), encSalt: hexToB64(encSalt) };
  await ports.storePutBackup(did, { ...request, blobs }).catch(storeFailed);
}

const postShares = (
  { postSharesOidc, postSharesWeb3 }: BackupPorts,
  open: OpenGate,
  posting: Omit<Parameters<typeof postSharesOidc>[0], 'gate'>,
): Promise<void> =>
  open.kind === 'oidc'
    ? postSharesOidc({ ...posting, gate: open.gate })
    : postSharesWeb3({ ...posting, gate: open.gate });

const failWith = (text: string) => (error: unknown) => {
  throw new Error(text + messageOf(error));
};
