import type { Did } from '@/lib/did';
import { notAvailable } from '@/services/groups/not-available';

/** Nobody can join a private group yet. */
export const joinPrivacyByInvite: (
  did: Did,
  link: string,
) => Promise<{ groupId: string; convId: string }> = notAvailable;

export const amIStillMember: (did: Did, groupId: string) => Promise<boolean> = notAvailable;
