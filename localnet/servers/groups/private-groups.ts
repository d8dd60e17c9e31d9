/**
 * The store's endpoints for private groups. It knows their members only by a key that each has for
 * that group.
 */

import { pseudonymOf } from '@/services/crypto/social-crypto';
import { b64ToBytes, b64ToHex, utf8ToB64 } from '@/services/store/bytes';
import type { privateGroups as endpoints } from '../../contract/private-groups.ts';
import type { Handlers } from '../../http.ts';
import type { State } from '../../state.ts';
import { badInvite, groupBook } from './group-book.ts';
import { createRepeats } from './repeats.ts';

export function privateGroupsServer(state: State, now: () => number): Handlers<typeof endpoints> {
  const { groups, members } = state;
  const book = groupBook(state, 'private', now);
  const once = createRepeats(now);

  /**
   * The expiry that the invite was given after it was made. If there is none, `found` is false, and
   * the expiry that was signed with the invite is valid.
   */
  const expiryOf = (groupId: string) => {
    const { ver, expiry, revision } = book.find(groupId).invite;
    const found = revision !== '0';
    return { ver, found, expiry: found ? expiry : '0', revision };
  };

  return {
    '/v1/privacy-groups/create': ({ group, originalExpiry, sigOwnerAnon, timestamp }) => {
      const { groupId, ownerAnon: owner, inviteVer: ver, name, avatarUrl, memberCap } = group;
      const founding = {
        ...{ owner, name, avatarUrl, memberCap },
        invite: { ver, expiry: originalExpiry, revision: '0' },
        issuance: { fromCreation: true, sigOwnerAnon, originalExpiry, timestamp },
      };
      return book.create(groupId, founding, [{ ref: owner, source: 'create' }]);
    },
    '/v1/privacy-groups/get': ({ groupId }) => {
      const group = groups.get(groupId);
      if (group?.kind !== 'private') return { found: false };
      return { found: true, group: { ...book.recordOf(groupId), ownerAnon: group.owner } };
    },
    '/v1/privacy-groups/update': once(({ groupId, ...description }) => {
      book.describe(groupId, description);
      return {};
    }),
    '/v1/privacy-groups/dissolve': ({ groupId }) => {
      book.change(groupId, { isDissolved: true });
      return {};
    },
    '/v1/privacy-groups/leave': ({ groupId, signPub }) => ({
      updatedEpoch: String(book.leave(groupId, signPub)),
    }),

    '/v1/privacy-groups/members/check': ({ groupId, signPub }) => {
      const member = members.get(groupId, signPub);
      const keyEpoch = String(groups.get(groupId)?.keyEpoch ?? 0);
      return member
        ? { exists: true, status: member.status, keyEpoch }
        : { exists: false, keyEpoch };
    },
    '/v1/privacy-groups/members/register': ({ groupId, signPub: ref, boxPub, inviteToken }) => {
      const group = book.findOpen(groupId);
      const held = members.get(groupId, ref);
      // New members don't sign their request to join, so it must not change a member who is already
      // registered.
      if (held && (held.boxPub !== boxPub || !book.isActive(groupId, ref))) throw badInvite;
      const { found, expiry } = expiryOf(groupId);
      const inForce = found ? expiry : inviteToken.expiry;
      if (!held && !book.isInviteGood(group, inviteToken.ver, inForce)) throw badInvite;
      book.admit(groupId, { ref, boxPub, source: 'invite-v2' });
      return { pseudonym: pseudonymIn(groupId, ref) };
    },
    '/v1/privacy-groups/members/update': once((request) => {
      const { groupId } = request;
      const epoch =
        request.op === 'MEMBERSHIP_OP_REMOVE'
          ? book.remove(groupId, request.targetSignPub)
          : book.rekey(groupId, Number(request.keyEpoch));
      return { updatedEpoch: String(epoch) };
    }),
    '/v1/privacy-groups/roster': ({ groupId, requesterSignPub }) => {
      book.requireMember(groupId, requesterSignPub);
      return {
        members: members.list(groupId).map(({ ref, boxPub, joinedEpoch, status }) => ({
          ...{ groupId, signPub: ref, boxPub, pseudonym: pseudonymIn(groupId, ref) },
          ...{ joinedEpoch: String(joinedEpoch), status },
        })),
        count: book.countActive(groupId),
        membersRevision: String(book.find(groupId).membersRevision),
      };
    },

    '/v1/privacy-groups/invite/rotate': once((request) => {
      const { groupId, expectedVer, originalExpiry, sigOwnerAnon, timestamp } = request;
      const ver = book.nextInvite(groupId, expectedVer);
      book.change(groupId, {
        invite: { ver, expiry: originalExpiry, revision: '0' },
        issuance: { sigOwnerAnon, originalExpiry, timestamp },
      });
      return { newVer: ver };
    }),
    '/v1/privacy-groups/invite/expiry/get': ({ groupId }) => ({
      state: expiryOf(groupId),
      issuance: book.find(groupId).issuance,
    }),
    '/v1/privacy-groups/invite/expiry/update': once(
      ({ groupId, expectedVer, expectedRevision, expiry }) => {
        book.setExpiry(groupId, expectedVer, expectedRevision, expiry);
        return { state: expiryOf(groupId) };
      },
    ),
  };
}

const pseudonymIn = (groupId: string, signPub: string): string =>
  utf8ToB64(pseudonymOf(b64ToHex(groupId), b64ToBytes(signPub)));
