import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import {
  type CallRecoveryContext,
  type CallRecoveryEntry,
  readEntries,
  storedEntry,
} from './recovery-entries';

export interface RecoveryJournalPorts {
  load(): Promise<unknown>;
  save(entries: readonly object[]): Promise<void>;
}

export type RecoveryJournal = ReturnType<typeof createRecoveryJournal>;

/** Keeps the calls whose outcome isn't settled, by their meetings. Changes run one after another. */
export function createRecoveryJournal(ports: RecoveryJournalPorts) {
  const entries = new Map<string, CallRecoveryEntry>();
  /** From before a restart, and nobody has told of their end yet. */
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

  return {
    entries,
    recovering,
    inTurn,
    save,
    isStopped: () => isStopped,

    /** Does nothing for a call that isn't in the journal, and after `stop`. */
    change: (
      meetingId: string,
      change: (entry: CallRecoveryEntry) => Promise<void>,
    ): Promise<void> =>
      inTurn(async () => {
        const entry = entries.get(meetingId);
        if (entry && !isStopped) await change(entry);
      }),

    /** Reads what an earlier run of the app has left. */
    async load(): Promise<void> {
      for (const entry of readEntries(await ports.load())) {
        const { meetingId } = entry.context;
        entries.set(meetingId, entry);
        if (!entry.observation) recovering.add(meetingId);
      }
    },

    /** Begins with a call, or begins again while nothing is known of its end. */
    track: (context: CallRecoveryContext): Promise<void> =>
      inTurn(async () => {
        const { meetingId } = context;
        const entry = entries.get(meetingId);
        if (isStopped || entry?.observation) return;
        entries.set(meetingId, { ...entry, context, pendingSend: false, sendAfter: 0 });
        // It is under way, so whoever looked for its end would end it.
        recovering.delete(meetingId);
        await save();
      }),

    /** Whether the call rang here when the app was closed. From now on nobody looks for its end. */
    ringsOn(meetingId: string): boolean {
      const isRinging = entries.get(meetingId)?.context.participant === false;
      return isRinging && recovering.delete(meetingId);
    },

    /** Notes that this device takes part. */
    participate: (meetingId: string): Promise<void> =>
      inTurn(async () => {
        if (isStopped) return;
        const entry = entries.get(meetingId);
        if (!entry) throw new Error('missing recovery context before accept');
        entry.context = { ...entry.context, participant: true };
        await save();
      }),

    /** Waits for the changes under way, and saves what couldn't be saved before. */
    catchUp: (): Promise<void> =>
      inTurn(async () => {
        if (!isStopped && !isSaved) await save();
      }),

    stop(): void {
      isStopped = true;
    },
  };
}
