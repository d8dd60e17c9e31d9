/** The store's endpoints for normal groups. It knows their members by their DIDs. */

import type { groups as endpoints } from '../../contract/groups.ts';
import type { Handlers } from '../../http.ts';
import { Refusal } from '../../refusal.ts';
import type { Group, Member, State } from '../../state.ts';
import { badInvite, groupBook, statusOf } from './group-book.ts';
import { createRepeats } from './repeats.ts';

const PAGE = 500;

export function normalGroupsServer(state: State, now: () => number): Handlers<typeof endpoints> {
  const { groups, members, applications } = state;
  const book = groupBook(state, 'normal', now);
  const once = createRepeats(now);

  /** Refuses people whose invite isn't valid. Members need no invite. */
  function requireInvite(groupId: string, did: string, ver: number): Group {
    const group = book.findOpen(groupId);
    if (!book.isActive(groupId, did) && !book.isInviteGood(group, ver)) throw badInvite;
    return group;
  }

  const expiryOf = (groupId: string) => {
    const { invite } = book.find(groupId);
    return { state: { ...invite, found: invite.ver > 0 } };
  };

  return {
    '/v1/groups/create': ({ group: { groupId, ownerDid, ...group }, initialMembers }) => {
      const { name, avatarUrl, memberCap, confirmJoin = false } = group;
      const founders = [ownerDid, ...initialMembers].map((ref) => ({
        ref,
        source: 'create' as const,
      }));
      const founding = { owner: ownerDid, name, avatarUrl, memberCap, confirmJoin };
      return book.create(groupId, founding, founders);
    },
    '/v1/groups/get': ({ groupId }) => {
      const group = groups.get(groupId);
      if (group?.kind !== 'normal') return { found: false };
      const { owner: ownerDid, confirmJoin } = group;
      return { found: true, group: { ...book.recordOf(groupId), ownerDid, confirmJoin } };
    },
    '/v1/groups/update': once(({ groupId, ...description }) => {
      book.describe(groupId, description);
      return {};
    }),
    '/v1/groups/check': ({ groupId }) => {
      const group = groups.get(groupId);
      const exists = group?.kind === 'normal';
      const { keyEpoch = 0, isDissolved = false } = exists ? group : {};
      return { exists, keyEpoch: String(keyEpoch), status: statusOf(isDissolved) };
    },
    '/v1/groups/leave': ({ groupId, grant }) => {
      book.leave(groupId, grant.did);
      return {};
    },
    '/v1/groups/dissolve': ({ groupId }) => {
      book.change(groupId, { isDissolved: true });
      return {};
    },

    '/v1/groups/members/check': ({ groupId, memberDid }) => ({
      isMember: book.isActive(groupId, memberDid),
      status: members.get(groupId, memberDid)?.status ?? 'MEMBER_STATUS_REMOVED',
    }),
    '/v1/groups/members/list': ({ groupId, cursor, grant }) => {
      book.requireMember(groupId, grant.did);
      const { items, last, isEnd } = members.page([groupId], { after: cursor, limit: PAGE });
      return {
        members: items.map((member) => membershipOf(groupId, member)),
        membersRevision: String(book.find(groupId).membersRevision),
        ...(!isEnd && { nextCursor: last }),
      };
    },
    '/v1/groups/members/get': ({ groupId, memberDid, grant }) => {
      if (memberDid !== grant.did) book.requireMember(groupId, grant.did);
      const member = members.get(groupId, memberDid);
      return member ? { found: true, membership: membershipOf(groupId, member) } : { found: false };
    },
    '/v1/groups/members/update': once((request) => {
      const { groupId } = request;
      const answer = (epoch: number) => ({ updatedEpoch: String(epoch) });
      if (request.op === 'MEMBERSHIP_OP_REKEY')
        return answer(book.rekey(groupId, request.keyEpoch));
      const { memberDid: ref, op, role } = request;
      if (op === 'MEMBERSHIP_OP_REMOVE') return answer(book.remove(groupId, ref));
      if (op === 'MEMBERSHIP_OP_SET_ROLE' || role === 'MEMBER_ROLE_OWNER') {
        throw new Refusal(409, 'ERR_OWNER_STAYS', 'a group keeps its owner');
      }
      return answer(book.admit(groupId, { ref, source: 'owner-add' }).joinedEpoch);
    }),
    '/v1/groups/mute/set': ({ groupId, member, until }) => {
      book.mute(groupId, member, until);
      return {};
    },

    '/v1/groups/invite/put': ({ token: { groupId, ver, expiry = '0' } }) => {
      const { invite } = book.findOpen(groupId);
      if (ver < invite.ver || ver === 0) {
        throw new Refusal(409, 'ERR_STALE_VERSION', `version ${invite.ver} is out already`);
      }
      if (ver > invite.ver) book.change(groupId, { invite: { ver, expiry, revision: '0' } });
      return {};
    },
    '/v1/groups/invite/get': ({ groupId, ver }) => {
      const group = book.find(groupId);
      const { expiry } = group.invite;
      const isCurrent = ver > 0 && ver === group.invite.ver;
      return {
        ...(isCurrent && { token: { groupId, ver, ...(expiry !== '0' && { expiry }) } }),
        valid: !group.isDissolved && book.isInviteGood(group, ver),
      };
    },
    '/v1/groups/invite/expiry/get': ({ groupId, grant }) => {
      book.requireMember(groupId, grant.did);
      return expiryOf(groupId);
    },
    '/v1/groups/invite/expiry/update': once(
      ({ groupId, expectedVer, expectedRevision, expiry }) => {
        book.setExpiry(groupId, expectedVer, expectedRevision, expiry);
        return expiryOf(groupId);
      },
    ),

    '/v1/groups/join': ({ groupId, inviteToken, grant: { did } }) => {
      const { confirmJoin } = requireInvite(groupId, did, inviteToken.ver);
      if (confirmJoin && !book.isActive(groupId, did)) {
        throw new Refusal(403, 'ERR_NEEDS_APPROVAL', 'the owner decides who joins');
      }
      const member = book.admit(groupId, { ref: did, source: 'invite-v2' });
      return { membership: membershipOf(groupId, member) };
    },
    '/v1/groups/apply': once(({ application, inviteVer, grant: { did } }) => {
      const { groupId, memo } = application;
      requireInvite(groupId, did, inviteVer);
      if (book.isActive(groupId, did)) return {};
      applications.set([groupId, did], {
        ...{ groupId, applicantDid: did, memo, source: 'invite' },
        ...{ appliedAt: String(now()), status: 'PENDING' },
      });
      return {};
    }),
    '/v1/groups/apply/list': ({ groupId }) => ({ applications: applications.list(groupId) }),
    '/v1/groups/apply/resolve': ({ groupId, applicantDid, approve }) => {
      book.findOpen(groupId);
      const application = applications.get(groupId, applicantDid);
      const status = approve ? 'APPROVED' : 'REJECTED';
      if (application?.status !== 'PENDING' && application?.status !== status) {
        throw new Refusal(409, 'ERR_NO_APPLICATION', 'nobody waits for this decision');
      }
      if (application.status === status) return {};
      applications.set([groupId, applicantDid], { ...application, status });
      if (approve) book.admit(groupId, { ref: applicantDid, source: 'apply-v2' });
      return {};
    },
  };
}

const membershipOf = (groupId: string, { ref, joinedEpoch, ...member }: Member) => {
  const { role, source, status, muteUntil } = member;
  return {
    ...{ groupId, memberDid: ref, role, joinedEpoch: String(joinedEpoch) },
    ...{ source, status, muteUntil },
  };
};
