import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { isPermanent } from './group-mute-rules';

// Remembers since when this device has known that a member is muted. With it, a message that a
// muted member has sent anyway can be recognised.

/**
 * A message counts as sent during a mute only if it was sent at least this long after this device
 * learned of the mute. Its sender's clock may be ahead, and messages from before the mute must not
 * be hidden.
 */
const MARGIN_MS = 10_000;
/**
 * A message that was sent longer ago than this never counts as sent during a mute without an end:
 * that mute may already have been lifted when the message was sent, without this device noticing.
 */
const NEW_MS = 60_000;
/**
 * The key for a mute of the whole group, during which only the owner may write. The server reports
 * it apart from the mutes of single members.
 */
const ALL = 'all';

type Mutes = Readonly<Record<string, { since: number; until: number }>>;

const inTurn = createKeyedQueue();
/**
 * Who is muted in which group. Kept in memory, because each message from a store is checked against
 * it.
 */
const known = new Map<string, Mutes>();

const keyOf = (did: Did, groupId: string, scope: 'all' | 'members'): string =>
  `group-mutes.${didHex(did)}.${groupId}.${scope}`;

async function read(key: string): Promise<Mutes> {
  const mutes = known.get(key) ?? ((await kvGet(key).catch(nothingIfDamaged)) as Mutes) ?? {};
  known.set(key, mutes);
  return mutes;
}

/**
 * Saves on this device who is muted now. A failure is only logged, because the group's store on the
 * server rejects messages of muted members, too.
 */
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

/**
 * Whether this device knew at the time `ts` that the member may not write. That may have ended
 * since.
 */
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
