import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { CallMediaType } from '@/services/call/manager/call-manager-types';
import { type TerminalObservation, validTerminal } from '@/services/chat/call-terminal';
import { CallTerminal } from '@/services/wire/gen/signal-v1-meeting';
import { canEnd } from './recovery-terminals';

/**
 * What this device has noted about a call, to find out later how it ended. Times are server time in
 * milliseconds, and 0 if unknown.
 */
export interface CallRecoveryContext {
  meetingId: string;
  /** The other person in the call. Like `callerDid`, in the form that `canonicalDid` returns. */
  peerDid: Did;
  callerDid: Did;
  mediaType: CallMediaType;
  /**
   * The address of the media server. Empty if this device knows of the call only from a message
   * about how it ended.
   */
  apiUrl: string;
  peerId: string;
  /** When the invite expires. */
  deadlineMs: number;
  /** The bytes of the meeting's instance id. Empty if unknown. */
  instanceId: readonly number[];
  connectedAtMs: number;
  lastObservedMs: number;
  /** Whether this device takes part: it has placed or accepted the call. */
  participant: boolean;
  /** Set while this device takes part, but the two people can't hear each other yet. */
  isSilent?: true;
}

export interface CallRecoveryEntry {
  context: CallRecoveryContext;
  /** How the call ended, according to the most reliable source so far. */
  observation?: TerminalObservation;
  /** Whether the peer must still be told how the call ended. Nothing is sent before `sendAfter`. */
  pendingSend: boolean;
  sendAfter: number;
  settledAt?: number;
  /** Set if the user accepted the call on this device. It then doesn't count as unread. */
  handled?: true;
  /**
   * The id of the message in which the peer reported the call's end. A push for it has the same id,
   * so the user is notified only once.
   */
  notificationRef?: string;
}

/** Turns a journal entry into plain JSON, because Protobuf messages can't be stored as they are. */
export const storedEntry = ({ observation, ...entry }: CallRecoveryEntry): object => ({
  ...entry,
  ...(observation && {
    observation: { ...observation, terminal: CallTerminal.toJSON(observation.terminal) },
  }),
});

/** Skips entries that can't be read, so that one damaged entry doesn't lose the others. */
export const readEntries = (stored: unknown): CallRecoveryEntry[] =>
  (Array.isArray(stored) ? stored : []).flatMap((entry) => {
    try {
      return [readEntry(entry)];
    } catch (error) {
      logFailure('[call-recovery] stored entry skipped:')(error);
      return [];
    }
  });

function readEntry({ observation, ...entry }: CallRecoveryEntry): CallRecoveryEntry {
  if (!entry.context.peerDid || !canEnd(entry.context)) throw new Error('unusable context');
  if (!observation) return entry;
  const terminal = CallTerminal.fromJSON(observation.terminal);
  if (!validTerminal(terminal)) throw new Error('invalid terminal');
  return { ...entry, observation: { ...observation, terminal } };
}
