import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { pushLog } from '@/diagnostics/push-diag-log';
import { bodyOf, canonicalDid, type Did, didHex } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { primitives } from '@/platform/primitives';

/**
 * Identifies an account in pushes with 16 hex digits, so that the push service doesn't learn the
 * identity.
 */
export type PushAccountTag = string;

const TAG_BYTES = 8;

/** Fails if `did` isn't a valid DID. */
export function acctTag(did: Did): PushAccountTag {
  const body = hexToBytes(didHex(canonicalDid(did)));
  const hash = primitives.sha256(concatBytes(utf8ToBytes('quenda:push-acct:v1'), body));
  return bytesToHex(hash.subarray(0, TAG_BYTES));
}

export function matchAccountByTag(tag: string, dids: readonly Did[]): Did | null {
  const wanted = tag.trim().toLowerCase();
  if (!wanted) return null;
  const isIt = (did: Did) => {
    try {
      return acctTag(did) === wanted;
    } catch (error) {
      console.warn('[push] 计算账户假名失败，跳过该账户:', messageOf(error));
      return false;
    }
  };
  return dids.find(isIt) ?? null;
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
  const active = activeDid?.trim();
  if (active && dids.some((did) => bodyOf(did) === bodyOf(active))) {
    pushLog('receive', 'warn', 'no acct in payload, routing to the logged-in identity', {
      ctx: { accounts, active: bodyOf(active).slice(0, 12) },
    });
    return active;
  }
  pushLog('receive', 'warn', 'no acct and no logged-in identity, dropping', { ctx: { accounts } });
  return null;
}
