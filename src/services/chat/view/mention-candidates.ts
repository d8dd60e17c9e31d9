import { type Did, didHex } from '@/lib/did';
import {
  filterCandidates,
  MENTION_ALL,
  type MentionCandidate,
} from '@/services/chat/codecs/mentions';
import type { GroupMember } from '@/services/groups/requests/group-types';

interface Options {
  members: readonly GroupMember[];
  /** What was typed behind the "@". */
  query: string;
  selfDid: Did;
  /** Everybody can be called at once, but only by the owner. */
  isOwner: boolean;
  allLabel: string;
  nameOf: (did: Did) => string;
}

/** Who can be mentioned in a normal group. */
export function mentionCandidates(options: Options) {
  const { members, query, selfDid, isOwner, allLabel, nameOf } = options;
  const all: MentionCandidate[] = isOwner ? [{ did: MENTION_ALL, label: allLabel }] : [];
  const others = members
    .filter(({ status, memberRef }) => status === 'active' && didHex(memberRef) !== didHex(selfDid))
    .map(({ memberRef: did }) => ({ did, label: nameOf(did), avatarSeed: did }));
  return filterCandidates([...all, ...others], query);
}
