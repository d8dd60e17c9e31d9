import type { ReconcileMemo } from './system-call-types';

const MAX_ROWS = 64;

export type SystemCallMemory = ReturnType<typeof createSystemCallMemory>;

/** What the runner knows of the system's screen, from one pass to the next. */
export function createSystemCallMemory() {
  const memo: ReconcileMemo = {
    inFlight: new Set(),
    refused: new Set(),
    seen: new Map(),
    video: new Map(),
    confirmed: new Set(),
    readied: new Set(),
  };
  return {
    ...memo,
    /** Whether the system is to show incoming calls now. */
    owns: false,
    /** Keys that the system no longer shows, and whether they have been seen since. */
    suppressed: new Map<string, boolean>(),
    /** Incoming calls that the user ended there before they were answered. */
    endedRinging: new Set<string>(),
    /** What the system will answer about calls that it was told to start. */
    starts: new Map<string, Promise<boolean>>(),
    /** The second call whose answer is under way. */
    acceptingSecond: null as string | null,
    /** A second call that is answered as soon as it is the first. */
    deferredAccept: null as string | null,
  };
}

/** Drops the oldest rows, but for those that must stay. */
export function trimRows(rows: Map<string, unknown>, mustStay = (_key: string) => false): void {
  for (const key of [...rows.keys()]) {
    if (rows.size <= MAX_ROWS) return;
    if (!mustStay(key)) rows.delete(key);
  }
}
