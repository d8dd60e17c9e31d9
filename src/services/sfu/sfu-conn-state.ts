import { createSnapshot } from '@/lib/snapshot';

/** How the connection to the media server stands. Every change makes a new object. */
export interface SfuConnState {
  readonly state:
    | 'idle'
    | 'discovering'
    | 'authing'
    | 'connecting'
    | 'connected'
    | 'reconnecting'
    | 'failed';
  readonly meetingId?: string;
  /** The server's. */
  readonly peerId?: string;
  /** Which server is being tried, from 1; 0 while they are looked up. */
  readonly attempt: number;
  readonly error?: string;
  readonly timings: {
    readonly discoverMs?: number;
    readonly selectMs?: number;
    readonly tokenMs?: number;
    readonly connectMs?: number;
    readonly totalMs?: number;
  };
}

const IDLE: SfuConnState = { state: 'idle', attempt: 0, timings: {} };

export function createSfuConnState() {
  const { get, set, subscribe } = createSnapshot(IDLE);

  return {
    getConnSnapshot: get,
    /** Hears of every change, without being told which. */
    subscribeConn: subscribe,

    /** Timings are added to those that are known. */
    update(change: Partial<SfuConnState>): void {
      const now = get();
      const next = { ...now, ...change, timings: { ...now.timings, ...change.timings } };
      if (!isSame(now, next)) set(next);
    },

    /** For a new connection: nothing stays of the one before. */
    begin(start: Omit<SfuConnState, 'timings'>): void {
      set({ ...start, timings: {} });
    },

    reset(): void {
      if (get() !== IDLE) set(IDLE);
    },
  };
}

const isSame = (a: SfuConnState, b: SfuConnState): boolean =>
  hasSame(a, { ...b, timings: a.timings }) && hasSame(a.timings, b.timings);

const hasSame = <T extends object>(a: T, b: T): boolean =>
  [...Object.keys(a), ...Object.keys(b)].every((name) => a[name as keyof T] === b[name as keyof T]);
