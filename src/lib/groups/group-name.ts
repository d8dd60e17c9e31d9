import { cutText } from '@/lib/cut-text';

/** In UTF-16 units. */
export const GROUP_NAME_MAX = 30;

/** The name as it would be saved: trimmed and cut. It may be empty. */
export const groupNameCandidate = (typed: string): string => cutText(typed.trim(), GROUP_NAME_MAX);
