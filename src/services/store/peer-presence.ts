import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { inParallel } from '@/lib/in-parallel';
import { createSnapshot } from '@/lib/snapshot';
import {
  BATCH_PRESENCE_LIMIT,
  batchGetPresence,
  type CoarseSeen,
  getPresence,
  type PresenceView,
} from './presence-calls';
import { resolveStoreForDid } from './store-route';
import { storesOf } from './stores-of';

export const PRESENCE_POLL_MS = 30_000;

/**
 * How long an answer is used without asking the store again. This is shorter than the polling
 * interval, so that every poll sends a request.
 */
const FRESH_MS = 25_000;

/** How long a person counts as online if the store doesn't answer again. */
const KNOWN_MS = 3 * PRESENCE_POLL_MS;

const LABELS: Record<CoarseSeen, string> = {
  unspecified: '',
  online: '在线',
  recent: '最近在线',
  yesterday: '一天内在线',
  weekday: '一周内在线',
  n_days_ago: '一个月内在线',
  earlier: '很久以前上线',
};

export interface PeerPresence {
  coarse: CoarseSeen;
  visible: boolean;
}

interface PeerPresencePorts {
  getPresence(did: Did): Promise<PresenceView>;
  batchGetPresence(baseUrl: string, dids: readonly Did[]): Promise<Map<DidHex, PresenceView>>;
  resolveStoreForDid(did: Did): Promise<string>;
  serverTimeNow(): number;
}

type Cache = Map<DidHex, PeerPresence & { at: number }>;

/** Remembers who is online, as far as the viewer may know. The viewer is the active identity. */
export function createPeerPresence(ports: PeerPresencePorts) {
  const version = createSnapshot(0);
  const raiseVersion = () => version.set(version.get() + 1);

  let viewer: DidHex = '';
  /**
   * Each identity that signs in gets a new cache. Answers that arrive late for the former identity
   * go into the old one.
   */
  let cache: Cache = new Map();

  function keep(own: Cache, body: DidHex, { coarseSeen, visible }: PresenceView): void {
    own.set(body, { coarse: coarseSeen, visible, at: ports.serverTimeNow() });
  }

  function isFresh(did: Did, maxAgeMs = FRESH_MS): boolean {
    const known = cache.get(bodyOf(did));
    return known !== undefined && ports.serverTimeNow() - known.at < maxAgeMs;
  }

  /**
   * Stops showing a person as online if the store hasn't answered for a while, because they may
   * have left.
   */
  function fade(did: Did): void {
    const known = cache.get(bodyOf(did));
    if (known?.coarse !== 'online' || isFresh(did, KNOWN_MS)) return;
    cache.set(bodyOf(did), { ...known, coarse: 'recent' });
  }

  async function readOne(own: Cache, did: Did): Promise<void> {
    keep(own, bodyOf(did), await ports.getPresence(did));
  }

  /**
   * Asks one store about several people at once. Returns those who must be asked about one by one,
   * because their store is unknown or can't answer for several.
   */
  async function readFrom(own: Cache, store: string, dids: Did[]): Promise<Did[]> {
    if (!store) return dids;
    const unanswered: Did[] = [];
    for (let start = 0; start < dids.length; start += BATCH_PRESENCE_LIMIT) {
      const slice = dids.slice(start, start + BATCH_PRESENCE_LIMIT);
      try {
        const views = await ports.batchGetPresence(store, slice);
        for (const [body, view] of views) keep(own, body, view);
      } catch (error) {
        if (hasCode(error, 'ERR_BATCH_PRESENCE_UNAVAILABLE')) unanswered.push(...slice);
      }
    }
    return unanswered;
  }

  return {
    setPresenceViewer(next?: DidHex): void {
      if ((next ?? '') === viewer) return;
      viewer = next ?? '';
      cache = new Map();
      raiseVersion();
    },

    /** Asks again and again whether a person is online, until the returned function is called. */
    observePresence(did: Did, onChange: () => void): () => void {
      let isObserved = true;
      async function refresh(): Promise<void> {
        if (isFresh(did)) return;
        await readOne(cache, did);
        if (isObserved) onChange();
      }
      // If a request fails, the next poll repeats it.
      const poll = () =>
        void refresh().catch(() => {
          fade(did);
          if (isObserved) onChange();
        });
      poll();
      const timer = setInterval(poll, PRESENCE_POLL_MS);
      return () => {
        isObserved = false;
        clearInterval(timer);
      };
    },

    presenceSnapshot: (did: Did): PeerPresence | undefined => cache.get(bodyOf(did)),

    /**
     * Asks the stores about people whose presence is unknown or outdated, and returns how many
     * these are.
     */
    async loadPresenceMany(dids: readonly Did[], concurrency = 6): Promise<number> {
      const wanted = new Map(dids.filter(Boolean).map((did) => [bodyOf(did), did]));
      const due = [...wanted.values()].filter((did) => !isFresh(did));
      if (due.length === 0) return 0;

      const own = cache;
      const stores = await storesOf(due, ports.resolveStoreForDid);
      const unanswered = await Promise.all(
        [...new Set(stores)].map((store) => {
          const served = due.filter((_, place) => stores[place] === store);
          return readFrom(own, store, served);
        }),
      );

      await inParallel(concurrency, unanswered.flat(), (did) => readOne(own, did).catch(() => {}));

      for (const did of due) fade(did);
      if (due.some((did) => isFresh(did))) raiseVersion();
      return due.length;
    },

    /** Calls back when the presence of many people may have changed at once. */
    subscribeVersion: version.subscribe,
    getVersion: version.get,

    __resetPresenceCache(): void {
      cache = new Map();
    },
  };
}

/** The label in Chinese. The caller translates it. */
export const peerPresenceLabel = (coarse: CoarseSeen, visible: boolean): string =>
  visible ? (LABELS[coarse] ?? '') : '';

export const {
  setPresenceViewer,
  observePresence,
  presenceSnapshot,
  loadPresenceMany,
  subscribeVersion,
  getVersion,
  __resetPresenceCache,
} = createPeerPresence({ getPresence, batchGetPresence, resolveStoreForDid, serverTimeNow });
