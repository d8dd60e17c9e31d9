import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import {
  type CallRecoveryContext,
  type CallRecoveryEntry,
  readEntries,
  storedEntry,
} from './recovery-entries';

/**
 * How many calls are stored in which this device takes no part. Anybody can cause such calls, as
 * many as they like.
 */
const MOST_OF_OTHERS = 100;

export interface RecoveryJournalPorts {
  load(): Promise<unknown>;
  save(entries: readonly object[]): Promise<void>;
}

export type RecoveryJournal = ReturnType<typeof createRecoveryJournal>;

/** Stores calls until it is settled how they ended. Changes run one after another. */
export function createRecoveryJournal(ports: RecoveryJournalPorts) {
  const entries = new Map<string, CallRecoveryEntry>();
  /** Meeting ids of calls whose end was still unknown when the app started. */
  const recovering = new Set<string>();
  const queue = createQueue();
  let isSaved = true;
  let isStopped = false;

  const inTurn = <T>(change: () => Promise<T>): Promise<T> =>
    queue(change).catch((error) => {
      logFailure('[call-recovery] journal operation failed')(error);
      throw error;
    });

  async function save(): Promise<void> {
    isSaved = false;
    await ports.save(Array.from(entries.values(), storedEntry));
    isSaved = true;
  }

  /**
   * Adds a call. If there are too many, forgets one whose end is already told, or else the oldest
   * that has ended, because a call that isn't stored can't be answered.
   */
  function put(entry: CallRecoveryEntry): void {
    entries.set(entry.context.meetingId, entry);
    const ofOthers = [...entries.values()].filter(({ context }) => !context.participant);
    if (ofOthers.length <= MOST_OF_OTHERS) return;
    const left =
      ofOthers.find(({ settledAt }) => settledAt !== undefined) ??
      ofOthers.find(({ observation }) => observation) ??
      ofOthers[0];
    entries.delete(left?.context.meetingId ?? '');
  }

  /** Changes the entry of a call. Does nothing if the call isn't in the journal, or after `stop`. */
  const change = (
    meetingId: string,
    edit: (entry: CallRecoveryEntry) => Promise<void>,
  ): Promise<void> =>
    inTurn(async () => {
      const entry = entries.get(meetingId);
      if (entry && !isStopped) await edit(entry);
    });

  return {
    entries,
    put,
    recovering,
    inTurn,
    change,
    save,
    isStopped: () => isStopped,

    /** Loads the calls that an earlier run of the app has saved. */
    async load(): Promise<void> {
      for (const entry of readEntries(await ports.load())) {
        put(entry);
        if (!entry.observation) recovering.add(entry.context.meetingId);
      }
    },

    /** Adds a call or updates its entry, unless the journal already says how the call ended. */
    track: (context: CallRecoveryContext): Promise<void> =>
      inTurn(async () => {
        const { meetingId } = context;
        const entry = entries.get(meetingId);
        if (isStopped || entry?.observation) return;
        put({ ...entry, context, pendingSend: false, sendAfter: 0 });
        // The call is running, so it must not be treated as one that ended while the app was
        // closed.
        recovering.delete(meetingId);
        await save();
      }),

    /**
     * Whether the phone was ringing for this call when the app was closed. If so, the journal no
     * longer looks for how the call ended, because `createCallRuntimes` lets it ring again.
     */
    ringsOn(meetingId: string): boolean {
      const isRinging = entries.get(meetingId)?.context.participant === false;
      return isRinging && recovering.delete(meetingId);
    },

    /** Notes that this device takes part in the call. */
    participate: (meetingId: string): Promise<void> =>
      inTurn(async () => {
        if (isStopped) return;
        const entry = entries.get(meetingId);
        if (!entry) throw new Error('missing recovery context before accept');
        entry.context = { ...entry.context, participant: true, isSilent: true };
        await save();
      }),

    /** Notes that the two people can hear each other, so that the call counts as answered. */
    noteSound: (meetingId: string): Promise<void> =>
      change(meetingId, async (entry) => {
        const { isSilent: _, ...context } = entry.context;
        entry.context = context;
        await save();
      }),

    /** Resolves when all changes to the stored calls are saved. Repeats a save that has failed. */
    catchUp: (): Promise<void> =>
      inTurn(async () => {
        if (!isStopped && !isSaved) await save();
      }),

    stop(): void {
      isStopped = true;
    },
  };
}
