import { fnv1aUtf16 } from '@/lib/fnv1a';

/** A group's colour is computed from its id and this order, so the order must never change. */
export const GROUP_AVATAR_PALETTE = [
  { bg: '#E3F2EA', fg: '#2EA525' },
  { bg: '#FFF8E7', fg: '#B45309' },
  { bg: '#E4EEFC', fg: '#2563C4' },
  { bg: '#E3F2E4', fg: '#2B7A35' },
  { bg: '#EFE9FB', fg: '#6B46C1' },
  { bg: '#E2F2F4', fg: '#1F7A8C' },
] as const;

export const groupAvatarColorIndex = (groupId: string): number =>
  fnv1aUtf16(groupId) % GROUP_AVATAR_PALETTE.length;
