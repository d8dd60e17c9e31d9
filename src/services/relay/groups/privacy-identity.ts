import { bytesToHex } from '@noble/hashes/utils.js';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import type { GroupFlowPorts } from './group-flow-ports';

/**
 * Whether the identity still goes by this signing key in the group. Ask again after each wait: it may
 * have signed out, or have left and joined anew.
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
