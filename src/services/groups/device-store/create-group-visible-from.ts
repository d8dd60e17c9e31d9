import { serverTimeNow } from '@/core/server-clock';
import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { CLOCKS_APART_MS } from '@/services/chat/display-time';

interface VisibleFromPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  now?(): number;
}

interface Markers {
  owner: DidHex;
  /**
   * From when on messages are shown, in server time. The keys are group ids, and `DEVICE` for the
   * first sign-in on this device.
   */
  times: Map<string, number>;
  /** Whether `times` may lack groups because reading it failed. All their messages are shown. */
  isPartial: boolean;
}

/** The key in `times` for the first sign-in on this device. All other keys are group ids. */
const DEVICE = 'device';

/**
 * Stores from which time on the messages of a group are shown. A group that the identity has joined
 * on another device starts with the first sign-in on this one, without the older messages. A stored
 * time never changes.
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

  /**
   * Saves from when on each group's messages are shown. Fails if the stored times are still unread
   * and can't be read now, because they would be overwritten.
   */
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

  /**
   * Returns the time from which messages are shown. `name` is a group's id, or `DEVICE` for this
   * device. If no time is stored for it, stores the one that `timeFrom` returns. `timeFrom` gets
   * the times that are stored for other names.
   */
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

    /**
     * Whether a message is too old to be shown. `time` comes from its sender's clock, which may be
     * behind this device's. Otherwise, what others write right after the sign-in would be hidden.
     */
    isBeforeVisibleFrom: (groupId: string, time: number): boolean =>
      time + CLOCKS_APART_MS < (groupVisibleFrom(groupId) ?? Number.NEGATIVE_INFINITY),

    /**
     * Reads from which time on each group's messages are shown to an identity. Waits for running
     * writes, because a time that isn't stored yet would be missing otherwise.
     */
    loadGroupVisibleFrom: (did: Did): Promise<void> =>
      inTurn(async () => {
        await load(did);
      }),

    setGroupVisibleFrom: async (did: Did, groupId: string, time: number): Promise<void> =>
      void (await mark(did, groupId, () => time)),

    /**
     * When the identity first signed in on this device. The first call stores the time, so call
     * this at each start. If an earlier version of the app has stored only times for groups, the
     * oldest of these counts.
     */
    async deviceSince(did: Did): Promise<number> {
      const since = await mark(did, DEVICE, (known) => Math.min(now(), ...known));
      // `since` may lie in the future, if the phone's clock was ahead at the first sign-in.
      // Messages up to that time would be hidden.
      return Math.min(since, now());
    },
  };
}

const READ_FAILED = '[group-visible-from] 读起点表失败(按无起点处理):';

const keyOf = (owner: DidHex): string => `group-visible-from.v1.${owner}`;
