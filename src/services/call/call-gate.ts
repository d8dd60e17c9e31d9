import type { Did } from '@/lib/did';
import type { PrivacyScope } from '@/services/account/privacy-requests';

interface Caller {
  isSelf?: boolean;
  blocked: boolean;
  /** Who may call, as the callee has set it. */
  scope: PrivacyScope;
  isContact: boolean;
  /** Canonical DIDs, like that of the caller. */
  allowlist: readonly Did[];
  callerDid: Did;
}

/** Relays apply the same rules before they take an invite. Null for a scope of a later version. */
export function callGateVerdict(caller: Caller): 'allowed' | 'denied' | null {
  if (caller.isSelf) return 'allowed';
  if (caller.blocked) return 'denied';
  switch (caller.scope) {
    case 'anyone':
      return 'allowed';
    case 'contacts':
      return caller.isContact ? 'allowed' : 'denied';
    case 'allowlist':
      return caller.allowlist.includes(caller.callerDid) ? 'allowed' : 'denied';
    default:
      return null;
  }
}

export const callGateIsNobody = (scope: PrivacyScope, allowlist: readonly Did[]): boolean =>
  scope === 'allowlist' && allowlist.length === 0;
