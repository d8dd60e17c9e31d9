import { serverTimeNow } from '@/core/server-time';
import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';

interface VisibleFromPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  now?(): number;
}

interface Markers {
  owner: DidHex;
  /** By group id, in server time. */
  times: Map<string, number>;
  /** The storage couldn't be read, so it may hold more of them. */
  isPartial: boolean;
}

/** Stands among the ids of groups. */
const DEVICE = 'device';

/**
 * A group that another device brought along is shown from when this one came to the identity, not with
 * its whole past. The first time holds for ever.
 */
export function createGroupVisibleFrom({ kvGet, kvSet, now = serverTimeNow }: VisibleFromPorts) {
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

  /** Gives the time that holds. `timeFrom` is given those that are known. */
  const mark = (
    did: Did,
    name: string,
    timeFrom: (known: Iterable<number>) => number,
  ): Promise<number> =>
    inTurn(async () => {
      const markers = shown?.owner === didHex(did) ? shown : await load(did);
      const held = markers.times.get(name);
      if (held !== undefined) return held;
      const time = timeFrom(markers.times.values());
      markers.times.set(name, time);
      const text = '[group-visible-from] 起点落盘失败(重启后该群可能补拉到历史):';
      await save(markers).catch(logFailure(text, { group: name.slice(0, 8) }));
      return markers.times.get(name) ?? time;
    });

  return {
    groupVisibleFrom,

    isBeforeVisibleFrom: (groupId: string, time: number): boolean =>
      time < (groupVisibleFrom(groupId) ?? Number.NEGATIVE_INFINITY),

    /** In turn with the writes, or a marker that is on its way to the storage would be missing. */
    loadGroupVisibleFrom: (did: Did): Promise<void> =>
      inTurn(async () => {
        await load(did);
      }),

    setGroupVisibleFrom: async (did: Did, groupId: string, time: number): Promise<void> =>
      void (await mark(did, groupId, () => time)),

    /**
     * When this device came to the identity. To be asked at each start, as the first one tells. Where
     * an earlier version ran then, the first group that was brought along does.
     */
    async deviceSince(did: Did): Promise<number> {
      const since = await mark(did, DEVICE, (known) => Math.min(now(), ...known));
      // The clock may have been wrong then, and would hide what is said until that time.
      return Math.min(since, now());
    },
  };
}

const READ_FAILED = '[group-visible-from] 读起点表失败(按无起点处理):';

const keyOf = (owner: DidHex): string => `group-visible-from.v1.${owner}`;
