import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { createListReader } from '@/lib/list-reader';
import { inBackgroundLane } from '@/services/store/background-lane';
import { hexToB64 } from '@/services/store/bytes';
import { postSignedRead, requireSession } from '@/services/store/signed-request';
import { didFrom } from '@/services/store/wire-did';
import { groupCanon } from './group-canon';
import type { GroupMembership } from './group-types';
import {
  groupBase,
  parseMembersRevision,
  proofNow,
  toMembership,
  type WireMembership,
} from './group-wire';

const MOST_ROSTERS = 128;

interface Roster {
  members: readonly GroupMembership[];
  revision: string | undefined;
  /**
   * This device's signing key when it fetched the members. If the identity was removed from this
   * device and added again since, the key is another one. The next list is then accepted even if
   * its revision is older.
   */
  signerPub: string;
  /**
   * When the first of the muted members may write again. From then on, `listMembers` returns a new
   * array even if the store's list is unchanged.
   */
  reuseUntil: number;
}

interface RosterPage {
  members: WireMembership[];
  membersRevision: string;
  nextCursor: string;
}

/**
 * The member lists that were fetched last, the oldest first. The keys name the identity and the
 * group.
 */
const rosters = new Map<string, Roster>();

const readRoster = createListReader(() => failure('incomplete paginated roster'));

const keyOf = (did: Did, groupId: string): string => `${didHex(did)}:${groupId}`;

/** The members at the last request, without asking the store. */
export const cachedGroupMembers = (groupId: string, did: Did): readonly GroupMembership[] =>
  rosters.get(keyOf(did, groupId))?.members ?? [];

/**
 * Returns all members, including former ones. While nothing has changed, it returns the same array,
 * by which the groups store sees that there is nothing to do.
 */
export async function listMembers(groupId: string): Promise<readonly GroupMembership[]> {
  const session = await requireSession();
  const { signerPub } = session;
  const baseUrl = await groupBase(groupId);
  const key = keyOf(session.did, groupId);

  const readPage = (cursor: string) =>
    postSignedRead<RosterPage>('group.memberList', baseUrl, '/v1/groups/members/list', () => ({
      groupId: hexToB64(groupId),
      ...(cursor && { cursor }),
      ...proofNow(session, (time) => groupCanon.membersList(groupId, time)),
    }));

  const revisions = new Set<string | undefined>();
  const wireMembers = await readRoster(key, async (cursor) => {
    const page = await inBackgroundLane(baseUrl, () => readPage(cursor));
    revisions.add(parseMembersRevision(page.membersRevision));
    return { entries: page.members ?? [], nextCursor: page.nextCursor };
  });
  const [revision, ...others] = revisions;
  if (others.length > 0) throw failure('inconsistent paginated revision');
  const cached = rosters.get(key);
  const known = cached?.signerPub === signerPub ? cached : undefined;
  if (revision && known?.revision && BigInt(revision) < BigInt(known.revision)) {
    throw failure('stale member revision');
  }

  const members = wireMembers.flatMap((member) => {
    const did = didFrom(member.memberDid);
    return did ? toMembership(groupId, did, member) : [];
  });
  // The revision alone doesn't prove that the list is unchanged: the store may have lied about
  // members before, under the same revision. So the lists are compared too.
  const isSame =
    revision === known?.revision && JSON.stringify(members) === JSON.stringify(known?.members);
  if (revision && known && isSame && serverTimeNow() < known.reuseUntil) return known.members;
  remember(key, members, revision, signerPub);
  return members;
}

function remember(
  key: string,
  members: readonly GroupMembership[],
  revision: string | undefined,
  signerPub: string,
): void {
  rosters.delete(key);
  if (members.length === 0) return;
  const [oldest] = rosters.keys();
  if (rosters.size >= MOST_ROSTERS && oldest !== undefined) rosters.delete(oldest);
  const mutes = members.map(({ muteUntil }) => muteUntil).filter((until) => until > 0);
  rosters.set(key, { members, revision, signerPub, reuseUntil: Math.min(...mutes) });
}

const failure = (text: string): Error => new Error(`group.memberList: ${text}`);
