import { equalBytes } from '@noble/curves/utils.js';
import { THRESHOLD_META } from '@/core/build-config';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { type ShamirShare, shamirCombine } from '@/services/crypto';
import { findOlderKey, type ShareHash } from '@/services/identity/backup/older-key';
import type { createRecovery } from '@/services/identity/backup/recovery';
import { readShare, type ThresholdNode } from '@/services/identity/backup/threshold-client';
import type { Credential, OpenGate } from '@/services/identity/credential';
import { otherAccount } from '@/services/identity/reauth';
import type * as Store from '@/services/store/account-calls';
import { b64ToHex } from '@/services/store/bytes';
import { unfinishedShares } from './unfinished-shares';

/**
 * If the store took longer than this to return the backup, this phone may have been asleep and the
 * answer outdated, so the store is asked again.
 */
const FRESH_MS = 3000;
/**
 * Pauses before the store is asked again for a backup that isn't as expected. A store has several
 * servers, and the one that answers may not have the newest change yet.
 */
const PAUSES_MS = [500, 1500, 4000];

export type RivalPorts = Pick<typeof Store, 'storeGetBackup' | 'storeGetAccountIK'> &
  Pick<ReturnType<typeof createRecovery>, 'proofWithoutIdentity'> & {
    t(text: string): string;
  };

export interface BackupWriter {
  /**
   * Sends a threshold node one of the `shares` of the backup's key: the one with the node's number.
   */
  postShare(node: ThresholdNode, shares: readonly ShamirShare[]): Promise<void>;
  putBackup(blobs: Store.BackupBlobs): Promise<unknown>;
  deleteBackup(): Promise<unknown>;
}

interface OwnBackup {
  nodes: readonly ThresholdNode[];
  credential: Credential;
  reader: OpenGate;
  writer: BackupWriter;
  shares: readonly ShamirShare[];
  blobs: Store.BackupBlobs;
}

/**
 * Handles two phones that register with the same credential at the same time. A credential has only
 * one backup. The phone whose backup is in the store wins; the other one repairs what it has
 * overwritten, and gives up.
 *
 * The servers always keep the last write. So this doesn't help if writing or deleting a backup is
 * delayed for as long as the other phone's whole registration takes, or if a phone stops for good
 * between a harmful write and its repair.
 */
export function watchForRival(
  ports: RivalPorts,
  { nodes, credential, reader, writer, shares, blobs }: OwnBackup,
) {
  const isValid = async (did: Did) => (await ports.storeGetAccountIK(did)).valid;
  const isOwnShare = ({ y }: ShamirShare) => shares.some((own) => equalBytes(own.y, y));

  const readBackup = () => ports.storeGetBackup({ index: credential.index, gating: reader.gating });

  /**
   * Requests a node's share of the backup's key. Returns undefined if the node has none. Also if it
   * can't be reached, because the registration goes on without it.
   */
  const shareOf = (node: ThresholdNode) =>
    readShare(node, reader.gate, reader.eph).catch(
      logFailure(`[threshold] 节点 ${node.baseUrl} 核对分片失败:`),
    );

  async function hasRivalsShare(node: ThresholdNode): Promise<boolean> {
    const share = await shareOf(node);
    return share !== undefined && !isOwnShare(share);
  }

  /** A store that denies a backup may be wrong, so the threshold nodes are asked, too. */
  async function expectNoOlderKey(agreed: readonly ShareHash[]): Promise<void> {
    const known = [...agreed, ...(await unfinishedShares(credential.index))];
    const older = await findOlderKey(nodes, reader, known);
    if (older.length > 0) throw otherAccount(ports);
  }

  async function expectBackup(
    expected: Store.BackupBlobs | undefined,
    [ms, ...later] = PAUSES_MS,
  ): Promise<void> {
    const askedAt = Date.now();
    let backup = await readBackup();
    if (Date.now() - askedAt > FRESH_MS) backup = await readBackup();
    if (isSame(backup, expected)) return;
    if (ms === undefined) throw otherAccount(ports);
    await pause(ms);
    await expectBackup(expected, later);
  }

  /**
   * Another phone is registering with the same sign-in, and this phone has overwritten the other
   * one's share of a backup key on `node`. Calculates the lost share from those on the other nodes,
   * and stores it again.
   */
  async function giveShareBack(node: ThresholdNode): Promise<void> {
    // If `node` still has the key share of the other phone, which registers at the same time, that
    // share is kept. One calculated from the other nodes' shares would be wrong if any of them is
    // damaged.
    if (await hasRivalsShare(node)) return;
    const others: ShamirShare[] = [];
    for (const other of nodes.filter((each) => each !== node)) {
      const share = await shareOf(other);
      if (share) others.push(share);
    }
    // The lost share can't be calculated from fewer than `k` others. If one of these is this
    // phone's, the other phone still has to replace it, and will then also replace the one on
    // `node`.
    if (others.length < THRESHOLD_META.k || others.some(isOwnShare)) return;
    const rivals = shares.map(({ x }) => shareAt(x, others));
    await writer.postShare(node, rivals);
  }

  /**
   * Gives up the registration if the store has another phone's backup. Before that, tries to
   * restore the other phone's key share on `node`, which this phone has overwritten. Call this
   * after storing each share.
   */
  async function yieldToBackup(node: ThresholdNode): Promise<void> {
    const backup = await readBackup();
    if (!backup || isSame(backup, blobs)) return;
    await giveShareBack(node).catch(logFailure(`[threshold] 节点 ${node.baseUrl} 归还分片失败:`));
    throw otherAccount(ports);
  }

  return {
    yieldToBackup,

    /**
     * Deletes the backup of a revoked or never registered identity that the sign-in has found.
     * Throws if the servers have anything else of an identity: the user hasn't agreed to lose that.
     */
    async removeRemains(): Promise<void> {
      const { old, shares: agreed = [] } = ports.proofWithoutIdentity(credential.index) ?? {};
      const backup = await readBackup();
      if (!backup) {
        if (!old || agreed.length > 0) await expectNoOlderKey(agreed);
        return;
      }
      if (!old || !isSame(old.backup, backup) || (await isValid(old.did))) {
        throw otherAccount(ports);
      }
      await expectBackup(backup);
      await writer.deleteBackup();
      // The identity is valid now if another phone registered it during the deletion. That phone
      // needs the backup, so this one stores it again.
      if (await isValid(old.did)) {
        await writer.putBackup(backup);
        throw otherAccount(ports);
      }
      // Some stores still show the deleted backup for a moment. It would then seem to be another
      // phone's.
      await expectBackup(undefined);
    },

    async expectNoRival(): Promise<void> {
      // A phone that registers an identity writes to the first node first. Asking that node last
      // also finds a phone that begins during this check.
      for (const node of [...nodes].reverse()) {
        if (await hasRivalsShare(node)) throw otherAccount(ports);
      }
      await expectBackup(undefined);
    },

    /**
     * Stores this phone's key shares again on nodes where another phone has overwritten them.
     * Throws if the store no longer has this phone's backup.
     */
    async holdPlace(): Promise<void> {
      for (const node of nodes) {
        if (!(await hasRivalsShare(node))) continue;
        await expectBackup(blobs);
        await writer.postShare(node, shares);
        await yieldToBackup(node);
      }
      await expectBackup(blobs);
    },
  };
}

const isSame = (a?: Store.BackupBlobs, b?: Store.BackupBlobs): boolean =>
  b64ToHex(a?.encBlob ?? '') === b64ToHex(b?.encBlob ?? '');

/**
 * Calculates the share with the number `x`. `shamirCombine` returns the value at 0, so all numbers
 * are shifted by `x`.
 */
const shareAt = (x: number, others: ShamirShare[]): ShamirShare => ({
  x,
  y: shamirCombine(others.map((share) => ({ ...share, x: share.x ^ x }))),
});
