import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';
import type { MessageRowId } from '@/services/chat/chat-records';

/** An invitation to a group, shown above the page that is open. */
export interface GroupInvitePreview {
  groupId: string;
  name: string;
  /** The number of members. */
  count?: number;
  /** The version of the group's invitation. Only the newest invitation is valid. */
  ver: number;
  /** The message that contains the invitation. Missing if it came from a scanned code. */
  cardId?: MessageRowId;
  /** Only invitations to private groups have a link. */
  link?: string;
}

const preview = createSnapshot<GroupInvitePreview | null>(null);

export const getGroupInvitePreview = preview.get;
export const subscribeGroupInvitePreview = preview.subscribe;

/** Replaces the invitation that is being shown. */
export const showGroupInvitePreview = (next: GroupInvitePreview): void => preview.set(next);

export function closeGroupInvitePreview(): void {
  if (preview.get()) preview.set(null);
}

export const useGroupInvitePreview = (): GroupInvitePreview | null =>
  useSyncExternalStore(subscribeGroupInvitePreview, getGroupInvitePreview);
