import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import type { GroupIdentity } from '@/services/crypto';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { privacyIdentityMatches } from '@/services/relay/groups/privacy-identity';

/**
 * The signed-in user as a member of one private group, with the keys by which the others know them.
 */
export interface PrivacyMember {
  did: Did;
  groupId: string;
  identity: GroupIdentity;
  /** The signing key by which the other members know the user. */
  signPub: string;
  isOwner: boolean;
}

export type Step = <V>(work: Promise<V>) => Promise<V>;

export type MemberPorts = Pick<GroupFlowPorts, 'account' | 'groupStore'>;

const GONE = new Error('gone');

/**
 * Runs a task as a member of a private group. If the user signs out or leaves the group, the task
 * ends at its next `step` and gives undefined, even if they have joined again with a new key.
 */
export async function asMember<T>(
  ports: MemberPorts,
  groupId: string,
  task: (member: PrivacyMember, step: Step) => Promise<T>,
): Promise<T | undefined> {
  const session = ports.account.session();
  const group = ports.groupStore.getMyGroup(groupId);
  const identity = session && group && (await getGk(session.did, groupId));
  if (!session || !group || !identity) return undefined;
  const signPub = bytesToHex(identity.sign.publicKey);
  const member = { did: session.did, groupId, identity, signPub, isOwner: group.role === 'owner' };

  const step: Step = async (work) => {
    const result = await work;
    if (await privacyIdentityMatches(ports, session, groupId, signPub)) return result;
    throw GONE;
  };
  try {
    return await task(member, step);
  } catch (error) {
    if (error === GONE) return undefined;
    throw error;
  }
}
