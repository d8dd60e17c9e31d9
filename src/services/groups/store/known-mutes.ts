import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { isPermanent } from './group-mute-rules';

// Since when this device has known who is muted in a group. Their present ends lie with the members.

/** Whose clock is ahead isn't silenced for what they wrote before. */
const MARGIN_MS = 10_000;
/**
 * A mute without an end may have been lifted for a day and set again, and looks the same. So it tells only of
 * texts that are no older than this.
 */
const NEW_MS = 60_000;
/** Who is muted when all are but the owner. The store tells it apart from the members. */
const ALL = 'all';

type Mutes = Readonly<Record<string, { since: number; until: number }>>;

const inTurn = createKeyedQueue();
/** Each stored text asks. */
const known = new Map<string, Mutes>();

const keyOf = (did: Did, groupId: string, scope: 'all' | 'members'): string =>
  `group-mutes.${didHex(did)}.${groupId}.${scope}`;

async function read(key: string): Promise<Mutes> {
  const mutes = known.get(key) ?? ((await kvGet(key).catch(nothingIfDamaged)) as Mutes) ?? {};
  known.set(key, mutes);
  return mutes;
}

/** Takes those that hold now. Never fails: without the note, the store alone refuses their texts. */
const note = (key: string, ends: readonly (readonly [who: string, until: number])[]) => {
  const since = serverTimeNow();
  return inTurn(key, async () => {
    const before = await read(key);
    const muted = ends.filter(([, until]) => until > since);
    const isSame = ([who, until]: (typeof ends)[number]) => before[who]?.until === until;
    if (muted.length === Object.keys(before).length && muted.every(isSame)) return;
    const mutes: Mutes = Object.fromEntries(
      muted.map((end) => [end[0], (isSame(end) && before[end[0]]) || { since, until: end[1] }]),
    );
    known.set(key, mutes);
    await (muted.length > 0 ? kvSet(key, mutes) : kvRemove(key));
  }).catch(logFailure('[group] 禁言时间保存失败:'));
};

export const noteMuteAll = (did: Did, groupId: string, until: number): Promise<void> =>
  note(keyOf(did, groupId, 'all'), [[ALL, until]]);

export const noteMutedMembers = (
  did: Did,
  groupId: string,
  members: readonly GroupMember[],
): Promise<void> =>
  note(
    keyOf(did, groupId, 'members'),
    members.map(({ memberRef, muteUntil = 0 }) => [bodyOf(memberRef), muteUntil]),
  );

/** Whether this device knew by then that they are muted. It may have been lifted since. */
export async function wasMuteKnown(
  did: Did,
  groupId: string,
  { memberRef, role }: Pick<GroupMember, 'memberRef' | 'role'>,
  ts: number,
): Promise<boolean> {
  const readInTurn = (key: string) => inTurn(key, () => read(key));
  const { [bodyOf(memberRef)]: own } = await readInTurn(keyOf(did, groupId, 'members'));
  const { [ALL]: all } = role === 'owner' ? {} : await readInTurn(keyOf(did, groupId, 'all'));
  const isNew = serverTimeNow() - ts < NEW_MS;
  const isTelling = (until: number) => isNew || !isPermanent(until);
  return [own, all].some(
    (mute) => mute && ts > mute.since + MARGIN_MS && ts < mute.until && isTelling(mute.until),
  );
}
