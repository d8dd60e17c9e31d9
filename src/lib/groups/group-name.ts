import { cutText } from '@/lib/cut-text';

/** In UTF-16 units. */
export const GROUP_NAME_MAX = 30;

/** May be empty. */
export const groupNameCandidate = (typed: string): string => cutText(typed.trim(), GROUP_NAME_MAX);
