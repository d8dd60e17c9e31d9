import type { PeerPresence } from '@/services/store/peer-presence';

const WEIGHTS: Record<string, number> = {
  online: 0,
  recent: 1,
  yesterday: 2,
  weekday: 3,
  n_days_ago: 4,
  earlier: 5,
};

/**
 * The weight of people who hide when they were last online, or for whom it isn't known yet. They
 * come last.
 */
export const UNKNOWN_WEIGHT = 6;

export interface LastSeenSortKey {
  /** Unique. Decides the order of two people if everything else about them is equal. */
  key: string;
  name: string;
  presence?: PeerPresence;
  /** The time of the last message in the chat with this person, in milliseconds. */
  lastTs?: number;
}

export const presenceWeight = (presence: PeerPresence | undefined): number =>
  (presence?.visible ? WEIGHTS[presence.coarse] : undefined) ?? UNKNOWN_WEIGHT;

const byPinyin = new Intl.Collator('zh-Hans-CN');

/** Sorts people by when they were last online, and then by the last message with them. */
export const cmpByLastSeen = (a: LastSeenSortKey, b: LastSeenSortKey): number =>
  presenceWeight(a.presence) - presenceWeight(b.presence) ||
  (b.lastTs ?? -1) - (a.lastTs ?? -1) ||
  byPinyin.compare(a.name, b.name) ||
  compareText(a.key, b.key);

export const sortByLastSeen = <Item>(
  items: readonly Item[],
  keyOf: (item: Item) => LastSeenSortKey,
): Item[] =>
  items
    .map((item) => ({ item, key: keyOf(item) }))
    .sort((a, b) => cmpByLastSeen(a.key, b.key))
    .map(({ item }) => item);

const compareText = (a: string, b: string): number => (a < b ? -1 : Number(a > b));
