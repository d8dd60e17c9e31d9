import { bytesToHex } from '@noble/hashes/utils.js';
import { createListeners } from '@/lib/listeners';
import type { GroupIdentity } from '@/services/crypto';
import { noteMembers } from '@/services/groups/privacy/shared-pseudonyms';
import { b64ToHex, bytesToB64, hexToB64 } from '@/services/store/bytes';
import { postSignedRead } from '@/services/store/signed-request';
import type { PrivacyGroupMember } from './group-types';
import { groupBase, parseMembersRevision, statusFromWire } from './group-wire';
import { privacyCanon } from './privacy-group-canon';
import { memberProof } from './privacy-group-proof';

const MOST_ROSTERS = 128;

interface Roster {
  members: readonly PrivacyGroupMember[];
  revision: string | undefined;
}

interface WireMember {
  groupId?: string;
  signPub?: string;
  boxPub?: string;
  pseudonym?: string;
  joinedEpoch?: string;
  status?: string;
}

/**
 * The members that the store last listed, by group and by the user's signing key in it. The oldest
 * list comes first.
 */
const rosters = new Map<string, Roster>();

const counts = createListeners<[groupId: string, count: number]>(
  '[groups] Member count not taken:',
);

/** Calls the listener with the number of members whenever the store has listed them. */
export const onPrivacyMemberCount = counts.add;

const keyOf = (groupId: string, { sign }: GroupIdentity): string =>
  `${groupId}:${bytesToHex(sign.publicKey)}`;

/** The members that the store listed last, without asking it again. */
export const cachedPrivacyRoster = (
  groupId: string,
  identity: GroupIdentity,
): readonly PrivacyGroupMember[] => rosters.get(keyOf(groupId, identity))?.members ?? [];

/**
 * Returns the group's members, including former ones, whom `count` leaves out. While nothing has
 * changed, the result has the same array object.
 */
export async function getPrivacyRoster(
  groupId: string,
  identity: GroupIdentity,
): Promise<{ count: number; members: readonly PrivacyGroupMember[] }> {
  const {
    members = [],
    count = 0,
    membersRevision,
  } = await postSignedRead<{
    members: WireMember[];
    count: number;
    membersRevision: string;
  }>('privacyGroup.roster', await groupBase(groupId), '/v1/privacy-groups/roster', () => ({
    groupId: hexToB64(groupId),
    requesterSignPub: bytesToB64(identity.sign.publicKey),
    ...memberProof(identity, (time) => privacyCanon.roster(groupId, time)),
  }));

  const key = keyOf(groupId, identity);
  const known = rosters.get(key);
  const revision = parseMembersRevision(membersRevision);
  if (revision && known?.revision && BigInt(revision) < BigInt(known.revision)) {
    throw new Error('privacyGroup.roster: stale member revision');
  }
  counts.tell(groupId, count);
  const roster = { members: members.map(memberFrom), revision };
  // The revision alone doesn't prove that the list is unchanged: the store may have lied about
  // members before, under the same revision. So the lists are compared too.
  const isSame = known && revision && JSON.stringify(roster) === JSON.stringify(known);
  if (isSame) return { count, members: known.members };
  remember(key, roster);
  noteMembers(
    groupId,
    roster.members.map(({ signPub }) => signPub),
  );
  return { count, members: roster.members };
}

function remember(key: string, roster: Roster): void {
  rosters.delete(key);
  if (roster.members.length === 0) return;
  const [oldest] = rosters.keys();
  if (rosters.size >= MOST_ROSTERS && oldest !== undefined) rosters.delete(oldest);
  rosters.set(key, roster);
}

const memberFrom = (member: WireMember): PrivacyGroupMember => ({
  groupId: b64ToHex(member.groupId ?? ''),
  signPub: b64ToHex(member.signPub ?? ''),
  boxPub: b64ToHex(member.boxPub ?? ''),
  pseudonym: b64ToHex(member.pseudonym ?? ''),
  joinedEpoch: Number(member.joinedEpoch ?? 0),
  status: statusFromWire(member.status),
});
