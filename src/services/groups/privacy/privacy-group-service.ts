import type { Did } from '@/lib/did';
import type { GroupIdentity } from '@/services/crypto';
import { notAvailable } from '@/services/groups/not-available';

/** Nobody can join a private group yet. */
export const joinPrivacyByInvite: (
  did: Did,
  link: string,
) => Promise<{ groupId: string; convId: string }> = notAvailable;

export const amIStillMember: (groupId: string, identity: GroupIdentity) => Promise<boolean> =
  notAvailable;
