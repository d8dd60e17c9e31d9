import { chatDiag } from '@/core/message-deps';

const TIMELINE_MAX = 12;

type TimelineKind = 'peerStart' | 'lockIn' | 'lockOut' | 'peerEnd';
type Timeline = Record<TimelineKind, number[]>;

/**
 * The totals of an offline sync, which fetches the messages that arrived while the app was offline
 * or closed. Times are in milliseconds.
 */
export interface SyncTimingSummary {
  total: number;
  msgs: number;
  /** The duration of the whole sync divided by the number of messages. 0 if there were none. */
  perMsg: number;
  /** The total time of each phase. `counts` says how often each was measured. */
  phases: Record<string, number>;
  counts: Record<string, number>;
  peers: number;
  groups: number;
  counters: Record<string, number>;
  /**
   * The moments at which the sync with a peer began and ended, and at which the session lock was
   * taken and released, counted from the start of the whole sync. Each list ends after
   * `TIMELINE_MAX` moments.
   */
  timeline: Timeline;
}

interface SyncTimingPorts {
  diag: typeof chatDiag;
  now?(): number;
}

/**
 * Adds up how long each phase of an offline sync takes. Chats are synced in parallel, so a sum can
 * be longer than the whole sync. Measurements outside a sync are dropped when the next one begins.
 */
export function createSyncTiming({ diag, now = () => Date.now() }: SyncTimingPorts) {
  let startedAt: number | null = null;
  let run = emptyRun();
  let last: SyncTimingSummary | null = null;

  const isSyncTimingActive = () => startedAt !== null;

  function addSyncMs(name: string, ms: number): void {
    const phase = run.phases.get(name) ?? { ms: 0, n: 0 };
    run.phases.set(name, { ms: phase.ms + ms, n: phase.n + 1 });
  }

  function startClock(name: string): () => void {
    const begun = now();
    return () => addSyncMs(name, now() - begun);
  }

  return {
    isSyncTimingActive,
    getLastSyncTiming: () => last,

    beginSyncTiming(): void {
      run = emptyRun();
      startedAt = now();
    },

    reportSyncTiming({ peers }: { peers: number }): void {
      if (startedAt === null) return;
      last = summaryOf(run, now() - startedAt, peers);
      startedAt = null;
      diag('receive', 'warn', '离线同步分段耗时', { ctx: contextOf(run, last) });
    },

    addSyncMs,
    addSyncMsIfActive(name: string, ms: number): void {
      if (isSyncTimingActive()) addSyncMs(name, ms);
    },

    async timed<T>(name: string, step: () => Promise<T>): Promise<T> {
      const stop = startClock(name);
      try {
        return await step();
      } finally {
        stop();
      }
    },

    timedSync<T>(name: string, step: () => T): T {
      const stop = startClock(name);
      try {
        return step();
      } finally {
        stop();
      }
    },

    /** Measures how long a task waits for the session lock. */
    lockTimer: () => ({ entered: startClock('lockWait') }),

    countSync(kind: 'msgs' | 'pages' | 'groups' | 'keys', n: number): void {
      run.counts[kind] += n;
    },

    bumpSync(name: string, by = 1): void {
      add(run.counters, name, by);
    },

    noteTimeline(kind: TimelineKind): void {
      const points = run.timeline[kind];
      if (startedAt !== null && points.length < TIMELINE_MAX) points.push(now() - startedAt);
    },

    /**
     * Records which of a message's encrypted keys is for this device, by its index in the message.
     */
    noteWrapIndex(index: number): void {
      add(run.wraps, index, 1);
    },

    /**
     * Records how many keys the encryption with a device keeps for messages that haven't arrived
     * yet.
     */
    noteSkipped(count: number): void {
      run.skippedMax = Math.max(run.skippedMax, count);
      add(run.skipped, bucketOf(count), 1);
    },

    syncTimingSnapshot() {
      const { msgs, pages, keys } = run.counts;
      return { phases: Object.fromEntries(run.phases), msgs, pages, keys };
    },
  };
}

const emptyRun = () => ({
  phases: new Map<string, { ms: number; n: number }>(),
  counts: { msgs: 0, pages: 0, groups: 0, keys: 0 },
  counters: new Map<string, number>(),
  timeline: { peerStart: [], lockIn: [], lockOut: [], peerEnd: [] } as Timeline,
  wraps: new Map<number, number>(),
  skipped: new Map<string, number>(),
  skippedMax: 0,
});

function add<K>(tally: Map<K, number>, key: K, by: number): void {
  tally.set(key, (tally.get(key) ?? 0) + by);
}

function bucketOf(count: number): string {
  if (count === 0) return '0';
  if (count < 10) return '1-9';
  if (count < 100) return '10-99';
  return count < 500 ? '100-499' : '500+';
}

function summaryOf(
  { phases, counts, counters, timeline }: ReturnType<typeof emptyRun>,
  total: number,
  peers: number,
): SyncTimingSummary {
  return {
    total,
    msgs: counts.msgs,
    perMsg: counts.msgs > 0 ? Math.round(total / counts.msgs) : 0,
    phases: Object.fromEntries([...phases].map(([name, { ms }]) => [name, ms])),
    counts: Object.fromEntries([...phases].map(([name, { n }]) => [name, n])),
    peers,
    groups: counts.groups,
    counters: Object.fromEntries(counters),
    timeline,
  };
}

function contextOf(
  { phases, counts, counters, timeline, wraps, skipped, skippedMax }: ReturnType<typeof emptyRun>,
  { total, peers, perMsg }: SyncTimingSummary,
): Record<string, string> {
  const pairs = (tally: [number | string, number][]) =>
    tally.map(([key, n]) => `${key}:${n}`).join(' ') || '-';
  const points = (list: number[]) => list.join(',') || '-';
  return {
    total: `${total}ms`,
    peers: `${peers}`,
    groups: `${counts.groups}`,
    pages: `${counts.pages}`,
    msgs: `${counts.msgs}`,
    keys: `${counts.keys}`,
    perMsg: counts.msgs > 0 ? `${perMsg}ms` : '-',
    wrapIdx: pairs([...wraps].sort(([a], [b]) => a - b)),
    skipped: pairs([...skipped]),
    skippedMax: `${skippedMax}`,
    ...Object.fromEntries([...counters].map(([name, n]) => [`n_${name}`, `${n}`])),
    tl_s: points(timeline.peerStart),
    tl_in: points(timeline.lockIn),
    tl_out: points(timeline.lockOut),
    tl_e: points(timeline.peerEnd),
    ...Object.fromEntries([...phases].map(([name, { ms, n }]) => [name, `${ms}ms/${n}`])),
  };
}

export const {
  beginSyncTiming,
  reportSyncTiming,
  getLastSyncTiming,
  isSyncTimingActive,
  timed,
  timedSync,
  addSyncMs,
  addSyncMsIfActive,
  lockTimer,
  countSync,
  bumpSync,
  noteTimeline,
  noteWrapIndex,
  noteSkipped,
  syncTimingSnapshot,
} = createSyncTiming({ diag: chatDiag });
