import { canonicalDid, type Did } from '@/lib/did';
import type { CallEndRecord } from '@/services/call/manager/call-manager-types';
import {
  mergeTerminal,
  type TerminalObservation,
  validTerminal,
} from '@/services/chat/call-terminal';
import {
  CallMediaType,
  CallResult,
  CallTerminal,
  MeetingState,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { CallRecoveryContext, CallRecoveryEntry } from './recovery-entries';
import type { RecoveryJournal } from './recovery-journal';
import { terminalFromRecord, terminalFromSnapshot } from './recovery-terminals';

/**
 * The caller tells the peer at once how the call ended. The callee waits this long, and sends
 * nothing if the caller has reported the same by then.
 */
const CALLEE_SENDS_AFTER_MS = 5000;

const MEDIA_TYPES: Partial<Record<CallMediaType, 'audio' | 'video'>> = {
  [CallMediaType.CALL_MEDIA_TYPE_AUDIO]: 'audio',
  [CallMediaType.CALL_MEDIA_TYPE_VIDEO]: 'video',
};

interface RecoveryWitnessesPorts {
  /** The signed-in user's DID in canonical form. */
  selfDid: Did;
  now(): number;
}

interface TerminalArrival {
  /**
   * The reference by which a push names the message in which the peer reports how the call ended.
   */
  notificationRef?: string | undefined;
  /**
   * Whether another device of this user has mentioned the call. If not, the peer may have made it
   * up.
   */
  isKnownToOwnDevice?: boolean;
}

/** Combines the reports of the media server, the peer and this device about how a call ended. */
export function createRecoveryWitnesses(
  journal: RecoveryJournal,
  { selfDid, now }: RecoveryWitnessesPorts,
) {
  async function observe(
    entry: CallRecoveryEntry,
    observation: TerminalObservation,
    isOwed: boolean,
  ): Promise<void> {
    const { origin, terminal } = observation;
    if (!validTerminal(terminal)) throw new Error('invalid terminal observation');

    const held = entry.observation?.terminal;
    if (origin === 'peer' && held && textOf(held) === textOf(terminal)) entry.pendingSend = false;
    const { decision } = mergeTerminal(entry.observation, observation);
    if (decision === 'conflict') {
      console.warn('[call-recovery] terminal conflict', terminal.meetingId);
    }
    if (decision === 'replace') {
      const isCaller = entry.context.callerDid === selfDid;
      entry.observation = observation;
      delete entry.settledAt;
      entry.pendingSend = isOwed;
      entry.sendAfter = now() + (isCaller ? 0 : CALLEE_SENDS_AFTER_MS);
    }
    await journal.save();
  }

  function isAcceptable(peer: Did, terminal: CallTerminal, isKnownToOwnDevice: boolean): boolean {
    const { meetingId, callerDid, mediaType, instanceId } = terminal;
    const isPlausible =
      validTerminal(terminal) &&
      [selfDid, peer].some((did) => did === callerDid) &&
      mediaType in MEDIA_TYPES;
    if (!isPlausible) {
      console.warn('[call-recovery] rejected terminal metadata', meetingId);
      return false;
    }
    const known = journal.entries.get(meetingId)?.context;
    if (!known && callerDid === selfDid && !isKnownToOwnDevice) {
      console.warn('[call-recovery] call unknown on this device', meetingId);
      return false;
    }
    const isSameCall =
      !known ||
      (known.peerDid === peer &&
        known.callerDid === callerDid &&
        known.mediaType === MEDIA_TYPES[mediaType] &&
        !isOtherInstance(known, instanceId));
    if (!isSameCall) console.warn('[call-recovery] terminal context mismatch', meetingId);
    return isSameCall;
  }

  /**
   * Whether to ignore how the call ended according to the server. The server reports every end of
   * an answered call as a hang-up, even if the connection failed before the two people could hear
   * each other. But its report counts if the app has restarted and the two people were never in the
   * room together: this device would then record the call as unanswered.
   */
  const isBetterToldHere = (context: CallRecoveryContext, { answeredBy }: Snapshot): boolean =>
    context.isSilent === true &&
    answeredBy !== undefined &&
    (context.connectedAtMs > 0 || !journal.recovering.has(context.meetingId));

  return {
    /** Notes what the media server reports about the call, such as its end. */
    snapshot: (meetingId: string, seen: Snapshot): Promise<void> =>
      journal.change(meetingId, async (entry) => {
        if (isOtherInstance(entry.context, seen.instanceId)) return;
        const context = {
          ...entry.context,
          instanceId: [...seen.instanceId],
          // The server's clock may be fast, but the two people can't get connected in the future.
          connectedAtMs: Math.max(0, Math.min(Number(seen.connectedAtMs), now())),
          lastObservedMs: now(),
        };
        entry.context = context;
        const isOver = seen.state === MeetingState.MEETING_STATE_ENDED;
        if (!isOver || isBetterToldHere(context, seen)) return journal.save();

        const isCaller = context.callerDid === selfDid;
        const ending = terminalFromSnapshot(context, seen);
        const terminal = isCaller ? withOwnReason(ending, entry.observation) : ending;
        const isOwed = isCaller || context.participant;
        await observe(entry, { origin: 'sidecar', terminal }, isOwed);
      }),

    /** Notes how the call ended according to this device. */
    local: (
      record: Pick<CallEndRecord, 'meetingId' | 'result' | 'ts' | 'handled'>,
    ): Promise<void> =>
      journal.change(record.meetingId, async (entry) => {
        if (record.result === 'answered_elsewhere') {
          journal.entries.delete(record.meetingId);
          return journal.save();
        }
        if (record.handled) entry.handled = true;
        const terminal = terminalFromRecord(entry.context, record);
        await observe(entry, { origin: 'local', terminal }, entry.context.participant);
      }),

    /**
     * Notes how the call ended according to the peer or another device of this user. Resolves to
     * false if the report isn't credible, or if the journal was stopped.
     */
    receive: (
      peer: Did,
      terminal: CallTerminal,
      { notificationRef, isKnownToOwnDevice = false }: TerminalArrival = {},
    ): Promise<boolean> =>
      journal.inTurn(async () => {
        if (journal.isStopped() || !isAcceptable(peer, terminal, isKnownToOwnDevice)) return false;
        const { meetingId } = terminal;
        const context = contextOf(peer, terminal, now());
        const untold = { context, pendingSend: false, sendAfter: 0 };
        const entry: CallRecoveryEntry = journal.entries.get(meetingId) ?? untold;
        journal.put(entry);
        if (notificationRef) entry.notificationRef = notificationRef;
        await observe(entry, { origin: 'peer', terminal }, false);
        journal.recovering.delete(meetingId);
        return true;
      }),
  };
}

/**
 * When the caller's device gives up, the server only reports "canceled". That device itself knows
 * whether the call failed or counts as missed, for example because the callee doesn't accept calls
 * from the caller.
 */
function withOwnReason(terminal: CallTerminal, own: TerminalObservation | undefined): CallTerminal {
  const { CALL_RESULT_CANCELED: canceled, CALL_RESULT_FAILED: failed } = CallResult;
  const result = own?.origin === 'local' && terminal.result === canceled && own.terminal.result;
  const isReason = result === failed || result === CallResult.CALL_RESULT_MISSED;
  return isReason ? { ...terminal, result } : terminal;
}

const textOf = (terminal: CallTerminal): string => JSON.stringify(CallTerminal.toJSON(terminal));

const isOtherInstance = ({ instanceId }: CallRecoveryContext, other: Uint8Array): boolean =>
  instanceId.length > 0 && instanceId.join() !== other.join();

const contextOf = (peerDid: Did, terminal: CallTerminal, now: number): CallRecoveryContext => ({
  meetingId: terminal.meetingId,
  peerDid,
  callerDid: canonicalDid(terminal.callerDid),
  mediaType: MEDIA_TYPES[terminal.mediaType] ?? 'audio',
  ...{ apiUrl: '', peerId: '', deadlineMs: 0 },
  instanceId: [...terminal.instanceId],
  connectedAtMs: Number(terminal.connectedAtMs),
  lastObservedMs: now,
  participant: false,
});
