import type { ReconcileMemo } from './system-call-types';

const MAX_ROWS = 64;

export type SystemCallMemory = ReturnType<typeof createSystemCallMemory>;

/**
 * What must be remembered between two comparisons of the app's calls with the system's call screen.
 * The key of a call is its meeting's id or, until the invite arrives, the reference in its push.
 */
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
    /** Whether the system should show incoming calls now. */
    owns: false,
    /**
     * The ids of calls that have ended on the system's screen. The value is false until the app
     * shows the call, whose invite may arrive late. When the app stops showing it, the id is
     * removed.
     */
    suppressed: new Map<string, boolean>(),
    /**
     * Incoming calls that ended on the system's screen before they were answered. The app must not
     * ring for them.
     */
    endedRinging: new Set<string>(),
    /**
     * For each outgoing call that the system hasn't accepted or refused yet: a promise of whether
     * it accepts the call.
     */
    starts: new Map<string, Promise<boolean>>(),
    /**
     * Identifies a second call that the app is answering right now, which also ends the first one.
     */
    acceptingSecond: null as string | null,
    /**
     * The key of a second call that the user has accepted. It is answered as soon as the first call
     * is over.
     */
    deferredAccept: null as string | null,
  };
}

/** Removes the oldest entries if there are too many, unless `mustStay` is true for them. */
export function trimRows(rows: Map<string, unknown>, mustStay = (_key: string) => false): void {
  for (const key of [...rows.keys()]) {
    if (rows.size <= MAX_ROWS) return;
    if (!mustStay(key)) rows.delete(key);
  }
}
