import { bytesToHex } from '@noble/hashes/utils.js';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import type { GroupFlowPorts } from './group-flow-ports';

/**
 * Whether the signed-in user still has this signing key in the private group. Check again after
 * every `await`: they may have signed out, or have left and joined again with a new key.
 */
export async function privacyIdentityMatches(
  { account, groupStore }: Pick<GroupFlowPorts, 'account' | 'groupStore'>,
  session: DeviceSession,
  groupId: string,
  signPubHex: string,
): Promise<boolean> {
  const isMine = () => account.sameAccount(session) && groupStore.getMyGroup(groupId) !== undefined;
  if (!isMine()) return false;
  const identity = await getGk(session.did, groupId);
  return isMine() && identity !== null && bytesToHex(identity.sign.publicKey) === signPubHex;
}
