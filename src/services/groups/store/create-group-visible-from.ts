import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';

interface VisibleFromPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

interface Markers {
  owner: DidHex;
  /** By group id, in server time. */
  times: Map<string, number>;
  /** The storage couldn't be read, so it may hold more of them. */
  isPartial: boolean;
}

/**
 * A group that another device brought along is shown from that moment on, not with its whole past.
 * The first time holds for ever.
 */
export function createGroupVisibleFrom({ kvGet, kvSet }: VisibleFromPorts) {
  const inTurn = createQueue();
  let shown: Markers | null = null;

  async function load(did: Did): Promise<Markers> {
    const owner = didHex(did);
    const stored = await read(owner).catch(logFailure(READ_FAILED));
    shown = { owner, times: stored ?? new Map(), isPartial: !stored };
    return shown;
  }

  /** Fails rather than write over what can't be read. */
  async function save(markers: Markers): Promise<void> {
    const { owner, times } = markers;
    if (markers.isPartial) {
      for (const [groupId, time] of await read(owner)) times.set(groupId, time);
      markers.isPartial = false;
    }
    await kvSet(keyOf(owner), Object.fromEntries(times));
  }

  async function read(owner: DidHex): Promise<Map<string, number>> {
    const stored = await kvGet(keyOf(owner)).catch(nothingIfDamaged);
    const entries = Object.entries(Object(stored) as Record<string, unknown>);
    return new Map(entries.filter((entry): entry is [string, number] => Number.isFinite(entry[1])));
  }

  const groupVisibleFrom = (groupId: string): number | undefined => shown?.times.get(groupId);

  return {
    groupVisibleFrom,

    isBeforeVisibleFrom: (groupId: string, time: number): boolean =>
      time < (groupVisibleFrom(groupId) ?? Number.NEGATIVE_INFINITY),

    /** In turn with the writes, or a marker that is on its way to the storage would be missing. */
    loadGroupVisibleFrom: (did: Did): Promise<void> =>
      inTurn(async () => {
        await load(did);
      }),

    setGroupVisibleFrom: (did: Did, groupId: string, time: number): Promise<void> =>
      inTurn(async () => {
        const markers = shown?.owner === didHex(did) ? shown : await load(did);
        if (markers.times.has(groupId)) return;
        markers.times.set(groupId, time);
        const text = '[group-visible-from] 起点落盘失败(重启后该群可能补拉到历史):';
        await save(markers).catch(logFailure(text, { group: groupId.slice(0, 8) }));
      }),
  };
}

const READ_FAILED = '[group-visible-from] 读起点表失败(按无起点处理):';

const keyOf = (owner: DidHex): string => `group-visible-from.v1.${owner}`;
