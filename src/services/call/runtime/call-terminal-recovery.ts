import type { Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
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
/** An older call counts as over, even if its media server says otherwise or can't be reached. */
const LONGEST_CALL_MS = 24 * 3600_000;
/** How long after the app's start the media servers of strangers are asked. */
const STRANGERS_ASKED_MS = 60_000;
/** The errors if the peer has no device, or has deactivated the identity. */
const UNREACHABLE = ['ERR_NO_DEVICES', 'ERR_DID_REVOKED'];

interface CallTerminalRecoveryPorts extends RecoveryJournalPorts {
  /** The signed-in user's DID in canonical form. */
  selfDid: Did;
  now(): number;
  /** Marks a meeting as over, so that a late invite to it doesn't ring. */
  ended(meetingId: string): Promise<unknown>;
  record(draft: CallEndRecord, observation: TerminalObservation): Promise<void>;
  /** Sends the peer how the call ended. */
  send(peer: Did, terminal: CallTerminal): Promise<unknown>;
  /** Whether this caller is a contact and not blocked. Fails while that isn't known yet. */
  trusts(caller: Did): boolean;
  /** Asks the media server how the meeting ended. */
  recover(context: CallRecoveryContext): Promise<Snapshot>;
}

export type CallTerminalRecovery = ReturnType<typeof createCallTerminalRecovery>;

/**
 * Makes sure that each 1:1 call gets an end, and the same one on all devices of both sides, even if
 * the app is killed in between:
 *
 *     tracked ──an end is seen──> observed ──shown in the chat, sent to the peer──> settled
 *        └──the server is asked──────^  ^─────a better source reports──────────────────┘
 *           after a restart
 *
 * Two minutes after a call was settled, it is forgotten. The media server's report counts more than
 * the peer's, and the peer's more than this device's own. Slow steps run outside the journal's
 * queue. They settle an entry only if it hasn't changed in the meantime.
 */
export function createCallTerminalRecovery(ports: CallTerminalRecoveryPorts) {
  const { selfDid, now } = ports;
  const startedAt = now();
  const journal = createRecoveryJournal(ports);
  const { entries, recovering, isStopped } = journal;
  const { snapshot, local, receive } = createRecoveryWitnesses(journal, ports);
  const flushes = createSharedRuns<void>();
  /** Reports of how a call has ended that are already shown in the chat. */
  const recorded = new WeakSet<TerminalObservation>();

  /**
   * Whoever calls chooses the media server. A stranger's may learn when and where the app runs only
   * if the user has accepted the call, and not for long.
   */
  const mayAsk = ({ callerDid, participant }: CallRecoveryContext): boolean =>
    callerDid === selfDid ||
    (participant && now() - startedAt < STRANGERS_ASKED_MS) ||
    ports.trusts(callerDid);

  /** Finds out how a call from before the restart ended. Running calls are checked again later. */
  async function findEnd(entry: CallRecoveryEntry): Promise<void> {
    const { meetingId, apiUrl, callerDid } = entry.context;
    if (apiUrl && mayAsk(entry.context)) {
      const isLongAgo = now() - entry.context.lastObservedMs > LONGEST_CALL_MS;
      const seen = await ports.recover(entry.context).catch((error) => {
        if (isLongAgo) return null;
        throw error;
      });
      if (seen?.state === MeetingState.MEETING_STATE_ENDED) {
        // If the server's report is invalid, the call's end is worked out below from what this
        // device knows.
        await snapshot(meetingId, seen).catch(() => {});
      } else if (seen && seen.state !== MeetingState.MEETING_STATE_NOT_FOUND && !isLongAgo) return;
    }
    // If the call has become active again while the server was asked, or its end is known by now,
    // nothing is left to do.
    if (!recovering.has(meetingId) || entries.get(meetingId)?.observation) return;
    const { connectedAtMs, lastObservedMs } = entry.context;
    const unanswered = callerDid === selfDid ? 'canceled' : 'missed';
    await local({
      meetingId,
      result: connectedAtMs > 0 ? 'answered' : unanswered,
      ts: Math.max(connectedAtMs, lastObservedMs),
    });
  }

  /**
   * Writes the end of a call into the chat history and tells the peer. After an error, steps may
   * run twice, because every receiver ignores repeats.
   */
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
    // The time may come from the peer or a media server. A time in the future would keep the chat
    // at the top and marked as read.
    ts: Math.min(Number(terminal.endedAtMs), now()),
    ...(handled && { handled }),
    ...(notificationRef && { notificationRef }),
  });

  /**
   * Tells the peer how the call ended. Returns false if that must be tried again later. While the
   * peer has no devices, the attempts become rarer, and they end after `LONGEST_CALL_MS`.
   */
  async function tellPeer(entry: CallRecoveryEntry, terminal: CallTerminal): Promise<boolean> {
    const { context, pendingSend, sendAfter } = entry;
    const ageMs = now() - Number(terminal.endedAtMs);
    if (!pendingSend || !shouldSendTerminal(terminal, context.deadlineMs, now())) return true;
    if (ageMs > LONGEST_CALL_MS) return true;
    if (now() < sendAfter) return false;
    try {
      await ports.send(context.peerDid, terminal);
      return true;
    } catch (error) {
      if (!UNREACHABLE.some((code) => hasCode(error, code))) throw error;
      entry.sendAfter = now() + ageMs / 2;
      return false;
    }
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
    noteSound: journal.noteSound,
    snapshot,
    local,
    receive,

    /**
     * Finds out how calls from before a restart ended, writes all ended calls into the chat
     * history, and tells the peers. Keeps the other calls for the next attempt.
     */
    flush: (): Promise<void> => flushes.run('', settleAll),

    /** Stops finding out how calls ended, for good. */
    stop: journal.stop,
  };
}
