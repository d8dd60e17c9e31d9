import type { Did } from '@/lib/did';
import { notAvailable } from '@/services/groups/not-available';

/** Nobody can join a group yet. */
export const joinGroupByInvite: (
  groupId: string,
  version: number,
) => Promise<{ convId: string; ownerDid: Did }> = notAvailable;
