import type { Did } from '@/lib/did';
import { proofOf, sessionOf, timedProofOf } from '@/services/contacts/request-parts';
import { did16 } from '@/services/e2ee/device-signer';
import { receivedVersion } from '@/services/store/received-version';
import { postSignedRead, postStore, u64BE } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { didsFrom, wireDid } from '@/services/store/wire-did';

// This file sends the requests for the privacy settings of an identity. If `owner` is given, a
// request fails if somebody else has signed in, instead of changing that person's settings.

/** "allowlist" allows only the people in the allowlist that belongs to the setting. */
export type PrivacyScope = 'anyone' | 'contacts' | 'allowlist';

export interface PrivacyPrefs {
  whoCanMsg: PrivacyScope;
  /** Who can see whether the identity is online. */
  whoCanSee: PrivacyScope;
  whoCanCall: PrivacyScope;
  msgAllowlist: Did[];
  seeAllowlist: Did[];
  callAllowlist: Did[];
  hideReadReceipt: boolean;
  /** Grows with each change of the settings. 0 before the first one. */
  version: number;
}

export const DEFAULT_PRIVACY_PREFS: PrivacyPrefs = {
  whoCanMsg: 'anyone',
  whoCanSee: 'contacts',
  whoCanCall: 'anyone',
  msgAllowlist: [],
  seeAllowlist: [],
  callAllowlist: [],
  hideReadReceipt: false,
  version: 0,
};

const WIRE_SCOPES = {
  anyone: 'PRIVACY_SCOPE_ANYONE',
  contacts: 'PRIVACY_SCOPE_CONTACTS',
  allowlist: 'PRIVACY_SCOPE_ALLOWLIST',
} as const;

export async function getPrivacyPrefs(
  owner?: Did,
): Promise<{ prefs: PrivacyPrefs; found: boolean }> {
  const session = await sessionOf(owner);
  const { found, prefs } = await postSignedRead<{ found: boolean; prefs: WirePrefs }>(
    'privacy.get',
    await resolveStoreForDid(session.did),
    '/v1/privacy/get',
    () => ({
      ownerDid: wireDid(session.did),
      ...timedProofOf(session, 'quenda:privacy-get:v1', did16(session.did)),
    }),
  );
  return found && prefs
    ? { prefs: prefsFrom(prefs), found }
    : { prefs: { ...DEFAULT_PRIVACY_PREFS }, found: false };
}

export async function putPrivacyPrefs(
  prefs: PrivacyPrefs,
  owner?: Did,
): Promise<{ version: number }> {
  const session = await sessionOf(owner);
  const { version } = await postStore<{ version: string }>(
    'privacy.put',
    await resolveStoreForDid(session.did),
    '/v1/privacy/put',
    {
      prefs: { ownerDid: wireDid(session.did), ...toWire(prefs) },
      ...proofOf(session, 'quenda:privacy-put:v1', did16(session.did), u64BE(prefs.version)),
    },
  );
  return { version: receivedVersion(version) || prefs.version };
}

const toWire = (prefs: PrivacyPrefs) => ({
  whoCanMsg: WIRE_SCOPES[prefs.whoCanMsg],
  whoCanSee: WIRE_SCOPES[prefs.whoCanSee],
  whoCanCall: WIRE_SCOPES[prefs.whoCanCall],
  msgAllowlist: prefs.msgAllowlist.map(wireDid),
  seeAllowlist: prefs.seeAllowlist.map(wireDid),
  callAllowlist: prefs.callAllowlist.map(wireDid),
  hideReadReceipt: prefs.hideReadReceipt,
  version: `${prefs.version}`,
});

type WirePrefs = Partial<ReturnType<typeof toWire>>;

const prefsFrom = (prefs: WirePrefs): PrivacyPrefs => ({
  whoCanMsg: scopeFrom(prefs.whoCanMsg),
  whoCanSee: scopeFrom(prefs.whoCanSee),
  whoCanCall: scopeFrom(prefs.whoCanCall),
  msgAllowlist: didsFrom(prefs.msgAllowlist),
  seeAllowlist: didsFrom(prefs.seeAllowlist),
  callAllowlist: didsFrom(prefs.callAllowlist),
  hideReadReceipt: prefs.hideReadReceipt === true,
  version: receivedVersion(prefs.version),
});

/**
 * Reads a choice from the store. Unknown values from newer versions of the app are treated as
 * "contacts", to be safe.
 */
function scopeFrom(wire: string | undefined): PrivacyScope {
  if (wire === WIRE_SCOPES.anyone) return 'anyone';
  return wire === WIRE_SCOPES.allowlist ? 'allowlist' : 'contacts';
}
