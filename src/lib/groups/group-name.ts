import { receivedName } from '@/lib/received-name';

/** In UTF-16 units. */
export const GROUP_NAME_MAX = 30;

/** The typed name as all members will read it, which is how it is saved. It may be empty. */
export const groupNameCandidate = (typed: string): string =>
  receivedName(typed.trim(), GROUP_NAME_MAX) ?? '';
