import { type Did, didHex } from '@/lib/did';
import {
  filterCandidates,
  MENTION_ALL,
  type MentionCandidate,
} from '@/services/chat/codecs/mentions';
import type { GroupMember } from '@/services/groups/requests/group-types';

interface Options {
  members: readonly GroupMember[];
  /** The text typed after the "@". */
  query: string;
  selfDid: Did;
  /** Only the owner of a group can mention everybody at once. */
  isOwner: boolean;
  allLabel: string;
  nameOf: (did: Did) => string;
}

/**
 * Lists whom the user can mention in a group. Private groups don't use this, because their members
 * can't see who the others are.
 */
export function mentionCandidates(options: Options) {
  const { members, query, selfDid, isOwner, allLabel, nameOf } = options;
  const all: MentionCandidate[] = isOwner ? [{ did: MENTION_ALL, label: allLabel }] : [];
  const others = members
    .filter(({ status, memberRef }) => status === 'active' && didHex(memberRef) !== didHex(selfDid))
    .map(({ memberRef: did }) => ({ did, label: nameOf(did), avatarSeed: did }));
  return filterCandidates([...all, ...others], query);
}
