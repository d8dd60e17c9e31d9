import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { CallEndRecord } from '@/services/call/manager/call-manager-types';
import { shouldSendTerminal, type TerminalObservation } from '@/services/chat/call-terminal';
import {
  type CallTerminal,
  MeetingState,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { CallRecoveryContext, CallRecoveryEntry } from './recovery-entries';
import { createRecoveryJournal, type RecoveryJournalPorts } from './recovery-journal';
import { terminalDraft } from './recovery-terminals';
import { createRecoveryWitnesses } from './recovery-witnesses';

const KEPT_AFTER_SETTLING_MS = 120_000;
/** No call lasts longer, whatever its media server says, or if it can't be reached any more. */
const LONGEST_CALL_MS = 24 * 3600_000;

interface CallTerminalRecoveryPorts extends RecoveryJournalPorts {
  /** Canonical. */
  selfDid: Did;
  now(): number;
  /** From now on nothing that comes late for the meeting rings. */
  ended(meetingId: string): Promise<unknown>;
  record(draft: CallEndRecord, observation: TerminalObservation): Promise<void>;
  /** Tells the peer. Negative when no device took it. */
  send(peer: Did, terminal: CallTerminal): Promise<number>;
  /** Asks the media server what became of the meeting. */
  recover(context: CallRecoveryContext): Promise<Snapshot>;
}

export type CallTerminalRecovery = ReturnType<typeof createCallTerminalRecovery>;

/**
 * Sees each 1:1 call to its end, so that both sides and all their devices show the same one, even if
 * the app dies meanwhile:
 *
 *     tracked ──an end is seen──> observed ──noted, recorded, sent──> settled ──two minutes──> gone
 *        └──the server is asked──────^  ^─────a better witness speaks────┘
 *           after a restart
 *
 * The media server's word counts more than the peer's, and that more than what this device saw. What
 * takes long runs beside the changes of the journal, and settles only what is still as it was.
 */
export function createCallTerminalRecovery(ports: CallTerminalRecoveryPorts) {
  const { selfDid, now } = ports;
  const journal = createRecoveryJournal(ports);
  const { entries, recovering, isStopped } = journal;
  const { snapshot, local, receive } = createRecoveryWitnesses(journal, ports);
  const flushes = createSharedRuns<void>();
  /** Of these there is a record already. */
  const recorded = new WeakSet<TerminalObservation>();

  /** Finds out about a call from before the restart. One that still goes on is left for later. */
  async function findEnd(entry: CallRecoveryEntry): Promise<void> {
    const { meetingId, apiUrl, callerDid } = entry.context;
    if (apiUrl) {
      const isLongAgo = now() - entry.context.lastObservedMs > LONGEST_CALL_MS;
      const seen = await ports.recover(entry.context).catch((error) => {
        if (isLongAgo) return null;
        throw error;
      });
      if (seen?.state === MeetingState.MEETING_STATE_ENDED) {
        // If what it tells of the end can't be true, this device's word has to do.
        await snapshot(meetingId, seen).catch(() => {});
      } else if (seen && seen.state !== MeetingState.MEETING_STATE_NOT_FOUND && !isLongAgo) return;
    }
    // It may have rung again meanwhile.
    if (!recovering.has(meetingId) || entries.get(meetingId)?.observation) return;
    const { connectedAtMs, lastObservedMs } = entry.context;
    const unanswered = callerDid === selfDid ? 'canceled' : 'missed';
    await local({
      meetingId,
      result: connectedAtMs > 0 ? 'answered' : unanswered,
      ts: Math.max(connectedAtMs, lastObservedMs),
    });
  }

  /** Each step may be taken again: whoever it goes to takes a repeat without a change. */
  async function settle(entry: CallRecoveryEntry): Promise<void> {
    const { meetingId } = entry.context;
    if (!entry.observation && recovering.has(meetingId)) await findEnd(entry);
    const { observation } = entry;
    if (!observation || isStopped()) return;

    if (recorded.has(observation) && now() < entry.sendAfter) return;
    await ports.ended(meetingId);
    if (isStopped()) return;
    await ports.record(draftOf(entry, observation.terminal), observation);
    recorded.add(observation);
    const isCurrent = () => !isStopped() && entry.observation === observation;
    if (!isCurrent() || !(await tellPeer(entry, observation.terminal))) return;
    await journal.change(meetingId, async (current) => {
      if (current === entry && isCurrent()) await markSettled(entry);
    });
  }

  const draftOf = (
    { context, handled, notificationRef }: CallRecoveryEntry,
    terminal: CallTerminal,
  ): CallEndRecord => ({
    ...terminalDraft(context, terminal, selfDid),
    // The peer or its server told when: a time to come would keep the chat on top, and as read.
    ts: Math.min(Number(terminal.endedAtMs), now()),
    ...(handled && { handled }),
    ...(notificationRef && { notificationRef }),
  });

  /** False while it is too early. Somebody without devices is asked ever less often, and given up. */
  async function tellPeer(entry: CallRecoveryEntry, terminal: CallTerminal): Promise<boolean> {
    const { context, pendingSend, sendAfter } = entry;
    const ageMs = now() - Number(terminal.endedAtMs);
    if (!pendingSend || !shouldSendTerminal(terminal, context.deadlineMs, now())) return true;
    if (ageMs > LONGEST_CALL_MS) return true;
    if (now() < sendAfter) return false;
    const seq = await ports.send(context.peerDid, terminal);
    if (seq < 0) entry.sendAfter = now() + ageMs / 2;
    return seq >= 0;
  }

  async function markSettled(entry: CallRecoveryEntry): Promise<void> {
    const { pendingSend } = entry;
    entry.settledAt = now();
    entry.pendingSend = false;
    try {
      await journal.save();
    } catch (error) {
      delete entry.settledAt;
      entry.pendingSend = pendingSend;
      throw error;
    }
    recovering.delete(entry.context.meetingId);
  }

  async function removeOld(entry: CallRecoveryEntry, settledAt: number): Promise<void> {
    if (now() - settledAt <= KEPT_AFTER_SETTLING_MS) return;
    const { meetingId } = entry.context;
    await journal.change(meetingId, async (current) => {
      if (current !== entry || entry.settledAt !== settledAt) return;
      entries.delete(meetingId);
      await journal.save().catch((error) => {
        entries.set(meetingId, entry);
        throw error;
      });
    });
  }

  async function settleAll(): Promise<void> {
    await journal.catchUp();
    for (const entry of [...entries.values()]) {
      if (isStopped()) return;
      const { settledAt, context } = entry;
      await (settledAt === undefined ? settle(entry) : removeOld(entry, settledAt)).catch(
        logFailure('[call-recovery] retry retained', { meetingId: context.meetingId }),
      );
    }
  }

  return {
    load: journal.load,
    track: journal.track,
    ringsOn: journal.ringsOn,
    participate: journal.participate,
    snapshot,
    local,
    receive,

    /** Settles what can be settled. What fails is kept for the next time. */
    flush: (): Promise<void> => flushes.run('', settleAll),

    /** For good. */
    stop: journal.stop,
  };
}
