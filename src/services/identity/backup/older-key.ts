import { THRESHOLD_META } from '@/core/build-config';
import { createDeferred } from '@/lib/deferred';
import { CodedError, logFailure } from '@/lib/errors';
import { primitives } from '@/platform/primitives';
import type { ShamirShare } from '@/services/crypto';
import { type OpenGate, storeShares } from '@/services/identity/credential';
import { concatU8, toHex } from '@/services/store/bytes';
import { readShare, type ThresholdNode } from './threshold-client';

// The threshold nodes keep the shares of a backup's key until others replace them. So they tell
// whether a sign-in had an identity, even if the store of its backup denies it. Whoever deletes an
// identity replaces its shares with empty ones.

const WRAP_KEY_BYTES = 32;
/** With these statuses, a server asks to be asked again later. */
const LATER = [408, 425, 429];

/** Identifies a share without telling it. */
export type ShareHash = string;

export const shareHash = ({ x, y }: ShamirShare): ShareHash =>
  toHex(primitives.sha256(concatU8(Uint8Array.of(x), y)));

/**
 * Returns the hashes of the nodes' shares if a key can be restored from them, and otherwise none.
 * Shares that are in `known` don't count. Fails if too few nodes answer to be certain.
 */
export async function findOlderKey(
  nodes: readonly ThresholdNode[],
  { gate, eph }: OpenGate,
  known: readonly ShareHash[],
): Promise<ShareHash[]> {
  const { k } = THRESHOLD_META;
  const found: ShareHash[] = [];
  let unanswered = nodes.length;
  const isImpossible = () => found.length + unanswered < k;
  const excluded = createDeferred<void>();

  async function ask(node: ThresholdNode): Promise<void> {
    const share = await readShare(node, gate, eph).catch(nothingIfRefused);
    unanswered -= 1;
    if (share && !isEmpty(share) && !known.includes(shareHash(share))) found.push(shareHash(share));
    if (isImpossible()) excluded.resolve();
  }

  const answers = nodes.map((node) =>
    ask(node).catch(logFailure(`[threshold] ${node.baseUrl} didn't say whether it has a share:`)),
  );
  // Most people who sign up have no older key. They needn't wait for a slow node.
  await Promise.race([Promise.all(answers), excluded.promise]);
  if (isImpossible()) return [];
  if (found.length >= k) return found;
  throw new CodedError('ERR_TOO_FEW_SHARES', 'too few threshold nodes have answered');
}

/**
 * Replaces the shares of a deleted identity's key, so that the next sign-up isn't taken for one that
 * would overwrite an identity. Never rejects.
 */
export async function removeKey(nodes: readonly ThresholdNode[], open: OpenGate): Promise<void> {
  const shares = Array.from({ length: THRESHOLD_META.n }, (_, place) => ({
    x: place + 1,
    y: new Uint8Array(WRAP_KEY_BYTES),
  }));
  await Promise.all(
    nodes.map((node) =>
      storeShares(open, [node], shares).catch(
        logFailure(`[threshold] ${node.baseUrl} keeps the share of a deleted identity:`),
      ),
    ),
  );
}

/**
 * A node may refuse to answer about a sign-in that it doesn't know, and some do so with the status
 * 500. If it refuses the sign-in itself, or has really failed, it probably takes no new share
 * either, so nothing is overwritten.
 */
function nothingIfRefused(error: unknown): undefined {
  const { status = 0 } = Object(error) as { status?: number };
  if (status < 400 || status > 500 || LATER.includes(status)) throw error;
}

const isEmpty = ({ y }: ShamirShare): boolean => y.every((byte) => byte === 0);
