import { cutText } from '@/lib/cut-text';

/** UTF-16 units. */
export const GROUP_NAME_MAX = 30;

/** What a typed name becomes. */
export const groupNameCandidate = (typed: string): string => cutText(typed.trim(), GROUP_NAME_MAX);
