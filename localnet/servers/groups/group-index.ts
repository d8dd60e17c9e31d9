/** The list of an identity's groups, for its other devices. */

import type { groupIndex as endpoints } from '../../contract/groups.ts';
import type { Handlers } from '../../http.ts';
import type { State } from '../../state.ts';
import { createRepeats } from './repeats.ts';

const PAGE = 200;
const KINDS = { GROUP_TYPE_NORMAL: 'normal', GROUP_TYPE_PRIVACY: 'privacy' } as const;

export function groupIndexServer(
  { groupIndex, indexRevisions }: State,
  now: () => number,
): Handlers<typeof endpoints> {
  const once = createRepeats(now);

  /**
   * Returns the next revision of the identity's list of groups. Revisions are never reused,
   * otherwise a late deletion could hit a newer entry.
   */
  function nextRevision(ownerDid: string): string {
    const rev = String(BigInt(indexRevisions.get(ownerDid) ?? 0) + 1n);
    indexRevisions.set([ownerDid], rev);
    return rev;
  }

  return {
    '/v1/my-groups/upsert': once((request) => {
      if ('normal' in request) {
        const { ownerDid, groupId } = request.normal;
        const held = groupIndex.get(ownerDid, 'normal', groupId);
        const joinedAt = held && 'normal' in held ? held.normal.joinedAt : undefined;
        const normal = { joinedAt, ...request.normal, rev: nextRevision(ownerDid) };
        groupIndex.set([ownerDid, 'normal', groupId], { normal });
      } else {
        const { ownerDid, groupId } = request.privacy;
        const privacy = { ...request.privacy, rev: nextRevision(ownerDid) };
        groupIndex.set([ownerDid, 'privacy', groupId], { privacy });
      }
      return {};
    }),
    '/v1/my-groups/delete': once(({ ownerDid, groupId, groupType, expectRev }) => {
      const key = [ownerDid, KINDS[groupType], groupId] as const;
      const held = groupIndex.get(...key);
      const entry = held && ('normal' in held ? held.normal : held.privacy);
      return { deleted: entry?.rev === expectRev && groupIndex.delete(...key) };
    }),
    '/v1/my-groups/list': ({ ownerDid, cursor }) => {
      const { items, last, isEnd } = groupIndex.page([ownerDid], { after: cursor, limit: PAGE });
      return {
        normal: items.flatMap((entry) => ('normal' in entry ? [entry.normal] : [])),
        privacy: items.flatMap((entry) => ('privacy' in entry ? [entry.privacy] : [])),
        ...(!isEnd && { nextCursor: last }),
      };
    },
  };
}
