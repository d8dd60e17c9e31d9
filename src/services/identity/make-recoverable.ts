import { equalBytes } from '@noble/curves/utils.js';
import type { Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import {
  deriveContentKey,
  generateWrapKey,
  type KeyPair,
  sealBackup,
  shamirSplit,
  wipeAccountIk,
} from '@/services/crypto';
import type * as Store from '@/services/store/account-calls';
import { b64ToHex, hexToB64 } from '@/services/store/bytes';
import { type Credential, type OpenGate, recoverWrapKey, type ShareReadPorts } from './credential';
import { OTHER_ACCOUNT } from './reauth';
import { isPasswordRequired, openRecovered } from './recovery';
import { type PaymentFlow, traceOf } from './registration-trace';
import type * as Threshold from './threshold-client';
import type { resolveThresholdNodes } from './threshold-discovery';

export type BackupPorts = ShareReadPorts &
  Pick<typeof Threshold, 'postSharesOidc' | 'postSharesWeb3'> &
  Pick<
    typeof Store,
    'storeGetBackup' | 'storePutBackup' | 'storeDeleteBackup' | 'storeGetAccountIK'
  > & {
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
 * There is room for one key only, and another phone may be writing its own. So this gives a check
 * for the end, which fails when the credential leads elsewhere by then.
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
    throw new Error(`未配置门限网络${flow ? '或缺钱包签名' : ''}，无法完成可恢复注册`);
  }
  const wrapKey = generateWrapKey();
  const { encBlob, encSalt } = sealBackup(accountIk, salt, deriveContentKey(wrapKey, ''));
  const shares = shamirSplit(wrapKey, meta.k, meta.n);

  phase('backup-sign');
  const open = await credential.openGate('write');
  const request = { index: credential.index, gating: open.gating };
  const storeFailed = failWith('加密备份写入 store 失败（②enc_blob→store），注册已中止可重试：');
  // A wallet would have to sign once more, unless it did so to find out that it has no identity.
  const reader = open.kind === 'oidc' ? open : ports.readGateOf(credential.index);

  phase('threshold-backup');
  if (reader) await expectNoIdentity(ports, nodes, credential, reader);
  // What is left of a revoked identity would no longer open once a single node has a new share,
  // and then ask for a password that nobody has set.
  await ports.storeDeleteBackup(request).catch(storeFailed);
  await postShares(ports, open, { nodes, shares, meta }).catch(
    failWith('门限备份失败（①分片→门限），注册已中止可重试：'),
  );
  const areSharesOurs = async (gate: OpenGate) =>
    equalBytes(await recoverWrapKey(withAll(nodes, ports), nodes, gate), wrapKey);
  if (reader && !(await areSharesOurs(reader))) throw new Error(OTHER_ACCOUNT);

  phase('store-backup');
  const blobs = { encBlob: hexToB64(encBlob), encSalt: hexToB64(encSalt) };
  await ports.storePutBackup(did, { ...request, blobs }).catch(storeFailed);

  return async () => {
    if (!reader) return;
    const areWhole = await areSharesOurs(reader);
    // Another phone begins by removing it, so it is read last.
    const kept = await ports.storeGetBackup({ ...request, gating: reader.gating });
    const isOurs = kept !== undefined && b64ToHex(kept.encBlob) === encBlob;
    if (areWhole && isOurs) return;
    if (isOurs) await ports.storeDeleteBackup(request);
    throw new Error(OTHER_ACCOUNT);
  };
}

/** Another phone may have made one since the sign-in. */
async function expectNoIdentity(
  ports: BackupPorts,
  nodes: readonly Threshold.ThresholdNode[],
  { index, didFor }: Credential,
  reader: OpenGate,
): Promise<void> {
  const backup = await ports.storeGetBackup({ index, gating: reader.gating });
  if (!backup) return;
  const wrapKey = await recoverWrapKey(ports, nodes, reader);
  const did = didOf(wrapKey, backup, didFor);
  if (!did || (await ports.storeGetAccountIK(did)).valid) throw new Error(OTHER_ACCOUNT);
}

/** Nothing when it has a password by now. */
function didOf(
  wrapKey: Uint8Array,
  backup: Store.BackupBlobs,
  didFor: Credential['didFor'],
): Did | undefined {
  try {
    const { ik, salt } = openRecovered(wrapKey, backup);
    wipeAccountIk(ik);
    return didFor(salt);
  } catch (error) {
    if (!isPasswordRequired(error)) throw error;
    return undefined;
  }
}

/** Makes all of the nodes agree on the key, where some would be enough to get it. */
const withAll = (nodes: readonly unknown[], ports: BackupPorts): BackupPorts => ({
  ...ports,
  THRESHOLD_META: { ...ports.THRESHOLD_META, k: nodes.length },
});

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
