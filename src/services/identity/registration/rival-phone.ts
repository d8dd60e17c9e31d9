import { equalBytes } from '@noble/curves/utils.js';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { type ShamirShare, shamirCombine, wipeAccountIk } from '@/services/crypto';
import {
  isPasswordRequired,
  openRecovered,
  opensBackup,
} from '@/services/identity/backup/recovery';
import type { readShare, ThresholdNode } from '@/services/identity/backup/threshold-client';
import {
  type Credential,
  type OpenGate,
  recoverWrapKey,
  type ShareReadPorts,
} from '@/services/identity/credential';
import { otherAccount } from '@/services/identity/reauth';
import type * as Store from '@/services/store/account-calls';
import { b64ToHex } from '@/services/store/bytes';

/** An answer that took longer may have waited for a phone that was asleep. */
const FRESH_MS = 3000;

export type RivalPorts = ShareReadPorts &
  Pick<typeof Store, 'storeGetBackup' | 'storeGetAccountIK'> & {
    readShare: typeof readShare;
    t(text: string): string;
  };

export interface BackupWriter {
  /** Gives the node the one of the shares that is meant for it. */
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
 * A credential leads to one backup, but two phones may make an identity of it at once. The phone
 * whose backup lies in the store has the place; the other undoes what harm it did, and gives up.
 *
 * The servers keep what they get last, whatever was there. So nothing here helps against a backup,
 * or the removal of one, that is on its way for as long as the other phone's whole registration,
 * nor against a phone that stops for good between a harmful write and its repair.
 */
export function watchForRival(
  ports: RivalPorts,
  { nodes, credential, reader, writer, shares, blobs }: OwnBackup,
) {
  const isValid = async (did: Did) => (await ports.storeGetAccountIK(did)).valid;
  const isOwnShare = ({ y }: ShamirShare) => shares.some((own) => equalBytes(own.y, y));

  const readBackup = () => ports.storeGetBackup({ index: credential.index, gating: reader.gating });

  /** A node that has gone since it took its share doesn't stop the registration. */
  const shareOf = (node: ThresholdNode) =>
    ports
      .readShare(node, reader.gate, reader.eph)
      .catch(logFailure(`[threshold] 节点 ${node.baseUrl} 核对分片失败:`));

  async function hasRivalsShare(node: ThresholdNode): Promise<boolean> {
    const share = await shareOf(node);
    return share !== undefined && !isOwnShare(share);
  }

  async function expectBackup(expected: Store.BackupBlobs | undefined): Promise<void> {
    const askedAt = Date.now();
    let backup = await readBackup();
    if (Date.now() - askedAt > FRESH_MS) backup = await readBackup();
    if (!isSame(backup, expected)) throw otherAccount(ports);
  }

  /** The rival's share follows from those on the other nodes. */
  async function giveShareBack(node: ThresholdNode): Promise<void> {
    // What is worked out from a damaged share must not replace a good one.
    if (await hasRivalsShare(node)) return;
    const others: ShamirShare[] = [];
    for (const other of nodes.filter((each) => each !== node)) {
      const share = await shareOf(other);
      if (share) others.push(share);
    }
    // While one of ours is left, the rival is still to mend its shares by itself.
    if (others.length < ports.THRESHOLD_META.k || others.some(isOwnShare)) return;
    const rivals = shares.map(({ x }) => shareAt(x, others));
    await writer.postShare(node, rivals);
  }

  /** For after each share, which may have hit a backup that is finished by now. */
  async function yieldToBackup(node: ThresholdNode): Promise<void> {
    const backup = await readBackup();
    if (!backup || isSame(backup, blobs)) return;
    await giveShareBack(node).catch(logFailure(`[threshold] 节点 ${node.baseUrl} 归还分片失败:`));
    throw otherAccount(ports);
  }

  return {
    yieldToBackup,

    /** Removes the backup of an identity that was revoked or never registered, and no other. */
    async removeRemains(): Promise<void> {
      const remains = await readBackup();
      if (!remains) return;
      const wrapKey = await recoverWrapKey(ports, nodes, reader, opensBackup(remains));
      const did = didOf(wrapKey, remains, credential);
      if (!did || (await isValid(did))) throw otherAccount(ports);
      await expectBackup(remains);
      await writer.deleteBackup();
      // The rival may have been just about to register it.
      if (!(await isValid(did))) return;
      await writer.putBackup(remains);
      throw otherAccount(ports);
    },

    async expectNoRival(): Promise<void> {
      // A rival begins with the first node, which is therefore asked last.
      for (const node of [...nodes].reverse()) {
        if (await hasRivalsShare(node)) throw otherAccount(ports);
      }
      await expectBackup(undefined);
    },

    /** Mends the shares of our backup, and fails if the store has it no more. */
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

/** Combining gives the value at zero, so the points are moved until `x` lies there. */
const shareAt = (x: number, others: ShamirShare[]): ShamirShare => ({
  x,
  y: shamirCombine(others.map((share) => ({ ...share, x: share.x ^ x }))),
});

/** Nothing when somebody has set a password by now. */
function didOf(
  wrapKey: Uint8Array,
  backup: Store.BackupBlobs,
  credential: Credential,
): Did | undefined {
  try {
    const { ik, salt } = openRecovered(wrapKey, backup);
    wipeAccountIk(ik);
    return credential.didFor(salt);
  } catch (error) {
    if (!isPasswordRequired(error)) throw error;
    return undefined;
  }
}
