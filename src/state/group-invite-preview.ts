import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';
import type { MessageRowId } from '@/services/chat/chat-records';

/** A group that the user may join, shown above whatever page is open. */
export interface GroupInvitePreview {
  groupId: string;
  name: string;
  /** Of the members. */
  count?: number;
  /** Of the invite. */
  ver: number;
  /** The message that invites. Missing for a scanned code. */
  cardId?: MessageRowId;
  /** Only private groups have one. */
  link?: string;
}

const preview = createSnapshot<GroupInvitePreview | null>(null);

export const getGroupInvitePreview = preview.get;
export const subscribeGroupInvitePreview = preview.subscribe;

/** Takes the place of the one before. */
export const showGroupInvitePreview = (next: GroupInvitePreview): void => preview.set(next);

export function closeGroupInvitePreview(): void {
  if (preview.get()) preview.set(null);
}

export const useGroupInvitePreview = (): GroupInvitePreview | null =>
  useSyncExternalStore(subscribeGroupInvitePreview, getGroupInvitePreview);
