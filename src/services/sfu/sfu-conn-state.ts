import { createSnapshot } from '@/lib/snapshot';

/** The state of the connection to the media server. Each change creates a new object. */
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
  /** The server's id in the list of media servers. */
  readonly peerId?: string;
  /** The number of the server being tried, from 1. 0 while servers are looked up. */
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
    /** The listener gets no argument. It reads the new state with `getConnSnapshot`. */
    subscribeConn: subscribe,

    /** Changes some fields of the state. Timings that `change` doesn't contain are kept. */
    update(change: Partial<SfuConnState>): void {
      const now = get();
      const next = { ...now, ...change, timings: { ...now.timings, ...change.timings } };
      if (!isSame(now, next)) set(next);
    },

    /** Replaces the whole state when the app starts to connect anew. */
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
