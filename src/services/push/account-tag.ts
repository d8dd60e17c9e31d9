import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { pushLog } from '@/diagnostics/push-diag-log';
import { bodyOf, type Did, didHex } from '@/lib/did';
import { primitives } from '@/platform/primitives';

/**
 * Identifies an account in pushes with 16 hex digits, so that the push service doesn't learn the
 * identity.
 */
export type PushAccountTag = string;

const TAG_BYTES = 8;

export function acctTag(did: Did): PushAccountTag {
  const body = hexToBytes(didHex(did));
  const hash = primitives.sha256(concatBytes(utf8ToBytes('quenda:push-acct:v1'), body));
  return bytesToHex(hash.subarray(0, TAG_BYTES));
}

export function matchAccountByTag(tag: string, dids: readonly Did[]): Did | null {
  const wanted = tag.trim().toLowerCase();
  if (!wanted) return null;
  return dids.find((did) => acctTag(did) === wanted) ?? null;
}

/**
 * Finds the identity that a push is for. If the push has no tag, this is the only identity on the
 * device, or else the active one.
 */
export function matchAccountOrSole(
  tag: string,
  dids: readonly Did[],
  activeDid: Did | null,
): Did | null {
  if (tag.trim()) return matchAccountByTag(tag, dids);
  const [first] = dids;
  if (first && dids.length === 1) {
    console.warn('[push] 下发体无 acct，本机仅一个账户，按它路由（push-service 未发该字段）');
    return first;
  }
  const accounts = `${dids.length}`;
  if (activeDid && dids.includes(activeDid)) {
    pushLog('receive', 'warn', 'no acct in payload, routing to the logged-in identity', {
      ctx: { accounts, active: bodyOf(activeDid).slice(0, 12) },
    });
    return activeDid;
  }
  pushLog('receive', 'warn', 'no acct and no logged-in identity, dropping', { ctx: { accounts } });
  return null;
}
