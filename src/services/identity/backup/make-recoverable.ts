import type { Did } from '@/lib/did';
import { CodedError, hasCode, logFailure, messageOf } from '@/lib/errors';
import {
  deriveContentKey,
  generateWrapKey,
  type KeyPair,
  sealBackup,
  shamirSplit,
} from '@/services/crypto';
import type { Credential, OpenGate } from '@/services/identity/credential';
import { type PaymentFlow, traceOf } from '@/services/identity/registration/registration-trace';
import {
  type BackupWriter,
  type RivalPorts,
  watchForRival,
} from '@/services/identity/registration/rival-phone';
import type * as Store from '@/services/store/account-calls';
import { hexToB64 } from '@/services/store/bytes';
import type * as Threshold from './threshold-client';
import type { resolveThresholdNodes } from './threshold-discovery';

const NODE_FAILED = '门限备份失败（①分片→门限），注册已中止可重试：';
const STORE_FAILED = '加密备份写入 store 失败（②enc_blob→store），注册已中止可重试：';

export type BackupPorts = RivalPorts &
  Pick<typeof Threshold, 'postSharesOidc' | 'postSharesWeb3'> &
  Pick<typeof Store, 'storePutBackup' | 'storeDeleteBackup'> & {
    THRESHOLD_NODES: readonly Threshold.ThresholdNode[];
    resolveThresholdNodes: typeof resolveThresholdNodes;
    readGateOf(index: string): OpenGate | undefined;
  };

interface NewIdentity {
  did: Did;
  accountIk: KeyPair;
  salt: string;
  credential: Credential;
  flow?: PaymentFlow | undefined;
}

/**
 * Keeps the account key where its credential will find it: sealed, with the seal's key in shares.
 * Gives a check for after the registration, which fails when another phone has taken the place.
 */
export async function makeRecoverable(
  ports: BackupPorts,
  { did, accountIk, salt, credential, flow }: NewIdentity,
): Promise<() => Promise<void>> {
  const phase = (name: string) => traceOf(flow)('register.phase', { phase: name });
  const { THRESHOLD_NODES, THRESHOLD_META: meta } = ports;

  phase('threshold-discovery');
  const nodes = await ports.resolveThresholdNodes(THRESHOLD_NODES);
  // Too few of them would take the shares, but never give the key back.
  if (nodes.length < meta.k) {
    const text = `未配置门限网络${flow ? '或缺钱包签名' : ''}，无法完成可恢复注册`;
    throw new CodedError('ERR_TOO_FEW_NODES', text);
  }
  const wrapKey = generateWrapKey();
  const { encBlob, encSalt } = sealBackup(accountIk, salt, deriveContentKey(wrapKey, ''));
  const blobs = { encBlob: hexToB64(encBlob), encSalt: hexToB64(encSalt) };
  const shares = shamirSplit(wrapKey, meta.k, meta.n);

  phase('backup-sign');
  const open = await credential.openGate('write');
  const writer = writerFor(ports, did, credential, open);
  // A wallet would have to sign once more, unless it did so to find out that it has no identity.
  const reader = open.kind === 'oidc' ? open : ports.readGateOf(credential.index);
  const rival =
    reader && watchForRival(ports, { nodes, credential, reader, writer, shares, blobs });

  phase('threshold-backup');
  // An old backup would no longer open once a single node has a new share, and then ask for a
  // password that nobody has set.
  await (rival ? rival.removeRemains() : writer.deleteBackup());
  for (const node of nodes) {
    await writer.postShare(node, shares);
    await rival?.yieldToBackup(node);
  }

  phase('store-backup');
  await rival?.expectNoRival();
  await writer.putBackup(blobs);
  // Registering uses up a wallet's fee, so this is asked before it too.
  await rival?.holdPlace();
  return async () => rival?.holdPlace().catch(failOnlyIfTaken);
}

/** The identity exists by now, and is paid for: a bad connection is no reason to drop its keys. */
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
      const posting = { nodes: [node], shares, meta: ports.THRESHOLD_META };
      await (open.kind === 'oidc'
        ? ports.postSharesOidc({ ...posting, gate: open.gate })
        : ports.postSharesWeb3({ ...posting, gate: open.gate })
      ).catch(nodeFailed);
    },
    putBackup: (blobs) => ports.storePutBackup(did, { ...request, blobs }).catch(storeFailed),
    deleteBackup: () => ports.storeDeleteBackup(request).catch(storeFailed),
  };
}
