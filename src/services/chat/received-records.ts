import { receivedDid, receivedInteger } from '@/lib/received-values';
import type { CallRecord, MeetingRecord } from './chat-records';

// Checks records of calls and meetings when they arrive or are read from the database, because they
// can contain anything that other people have sent.

/**
 * The longest duration that a received record of a call or meeting can have. Nobody talks for
 * longer than a week, so a longer one counts as 0.
 */
const LONGEST_SEC = 7 * 24 * 3600;

/** Returns null if the record doesn't say who started the meeting. */
export function receivedMeeting(value: unknown): MeetingRecord | null {
  const { kind, hostDid, durationSec, participants, mediaType } = Object(value);
  const host = receivedDid(hostDid);
  if (!host) return null;
  return {
    kind: kind === 'started' ? 'started' : 'ended',
    hostDid: host,
    durationSec: receivedInteger(durationSec, { most: LONGEST_SEC }) ?? 0,
    participants: receivedInteger(participants) ?? 0,
    mediaType: mediaType === 'video' || mediaType === 'audio' ? mediaType : undefined,
  };
}

export function receivedCall(value: unknown): CallRecord | null {
  if (typeof value !== 'object' || !value) return null;
  const { durationMs, mediaType, ...call } = value as CallRecord;
  return {
    ...call,
    mediaType: mediaType === 'video' ? 'video' : 'audio',
    durationMs: durationMs >= 0 && durationMs <= 1000 * LONGEST_SEC ? Number(durationMs) : 0,
  };
}
