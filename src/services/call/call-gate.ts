import { canonicalDid, type Did } from '@/lib/did';
import type { PrivacyPrefs, PrivacyScope } from '@/services/account/privacy-requests';

interface Caller {
  isSelf?: boolean;
  blocked: boolean;
  /** Who may call the callee, as the callee has set it. */
  scope: PrivacyScope;
  isContact: boolean;
  /**
   * The people who may call if `scope` allows only chosen ones. The DIDs are canonical, like the
   * caller's.
   */
  allowlist: readonly Did[];
  callerDid: Did;
}

export interface CallGatePorts {
  contacts: {
    contactsLoadedFor(did: Did): boolean;
    isBlocked(did: Did, at?: number): boolean;
    isContact(did: Did): boolean;
  };
  privacyPrefs: {
    privacyPrefsLoadedFor(did: Did): boolean;
    getPrivacyPrefsSnapshot(): Pick<PrivacyPrefs, 'whoCanCall' | 'callAllowlist'>;
  };
}

/**
 * Whether a call from this person may ring. If the contacts or the privacy settings aren't loaded
 * yet, it may, because relays have already checked the call. They don't check invites to
 * conferences, so `mayCall` first waits for the contacts and settings.
 */
export function mayRing(
  { contacts, privacyPrefs }: CallGatePorts,
  selfDid: Did,
  peer: Did,
): boolean {
  if (!contacts.contactsLoadedFor(selfDid) || !privacyPrefs.privacyPrefsLoadedFor(selfDid)) {
    const why = '本端门控缺判据(通讯录/隐私偏好未载入),不拦截振铃';
    console.log(`[call] ${why} —— 服务端 CheckCallAllowed 已判过`);
    return true;
  }
  const callerDid = canonicalDid(peer);
  const { whoCanCall, callAllowlist } = privacyPrefs.getPrivacyPrefsSnapshot();
  const verdict = callGateVerdict({
    isSelf: callerDid === selfDid,
    blocked: contacts.isBlocked(callerDid),
    isContact: contacts.isContact(callerDid),
    scope: whoCanCall,
    allowlist: callAllowlist,
    callerDid,
  });
  return verdict === 'allowed';
}

/**
 * Whether the callee's settings allow the call. Relays check the same before they accept an invite
 * to a call. Null if a later version of the app has stored a setting that this one doesn't know.
 */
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
