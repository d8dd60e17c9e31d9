import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { CallMediaType } from '@/services/call/manager/call-manager-types';
import { type TerminalObservation, validTerminal } from '@/services/chat/call-terminal';
import { CallTerminal } from '@/services/wire/gen/signal-v1-meeting';

/** What the journal knows of a call. Times are in server milliseconds, and 0 while they are unknown. */
export interface CallRecoveryContext {
  meetingId: string;
  /** Canonical, like the other DID. */
  peerDid: Did;
  callerDid: Did;
  mediaType: CallMediaType;
  /** Of the media server. Empty when only the peer has told of the call. */
  apiUrl: string;
  peerId: string;
  /** When the invite ran out. */
  deadlineMs: number;
  /** The bytes of the meeting's instance id, or none. */
  instanceId: readonly number[];
  connectedAtMs: number;
  lastObservedMs: number;
  /** Whether this device takes part: the caller's always does, another once it has accepted. */
  participant: boolean;
}

export interface CallRecoveryEntry {
  context: CallRecoveryContext;
  /** How the call ended, as the best witness so far has it. */
  observation?: TerminalObservation;
  /** The peer has still to be told of it, but not before `sendAfter`. */
  pendingSend: boolean;
  sendAfter: number;
  settledAt?: number;
  /** Dealt with on this device. */
  handled?: true;
  /** The message that told of the end, as its notification names it. */
  notificationRef?: string;
}

/** As JSON has it: the terminal in the mapping of its schema. */
export const storedEntry = ({ observation, ...entry }: CallRecoveryEntry): object => ({
  ...entry,
  ...(observation && {
    observation: { ...observation, terminal: CallTerminal.toJSON(observation.terminal) },
  }),
});

/** What can't be read is left out, so that one damaged entry doesn't cost the others. */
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
  const { meetingId, peerDid, instanceId } = entry.context;
  if (!meetingId || !peerDid || !Array.isArray(instanceId)) throw new Error('incomplete context');
  if (!observation) return entry;
  const terminal = CallTerminal.fromJSON(observation.terminal);
  if (!validTerminal(terminal)) throw new Error('invalid terminal');
  return { ...entry, observation: { ...observation, terminal } };
}
