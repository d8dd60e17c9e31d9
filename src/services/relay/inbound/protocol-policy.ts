import { growingPause } from '@/lib/wait';
import { messageKind } from '@/services/wire/message-kinds';
import type { PendingHead } from './journal/create-pending-inbound-dao';

/** If a message's one-time prekey is gone, the message is given up after this many tries. */
export const OPK_GONE_TRIES = 3;

export const RETRY_BASE_MS = 15_000;
export const RETRY_MAX_MS = 600_000;

/** Messages that couldn't be decrypted or shown within this time are given up. */
export const JOURNAL_TERMINAL_MS = 14 * 24 * 60 * 60 * 1000;

const COUNTABLE_REASONS = ['crypto', 'no-session', 'opk-gone'] as const;

/**
 * Why a received message couldn't be decrypted:
 * - crypto: there is a session, but it doesn't fit
 * - no-session: there is none
 * - opk-gone: its handshake names a one-time prekey that this device no longer holds
 * - storage, no-ik: keys couldn't be read or fetched, which says nothing about the message
 * - unlisted: the sender's account doesn't list the sending device, or not yet
 * - unproven: somebody else may have sent the message, or the store has named a false key
 * - hopeless: not to be tried again
 * - forged: somebody else has sent the message in its sender's name
 * - repeat: it was decrypted before
 */
export type PendingReason =
  | (typeof COUNTABLE_REASONS)[number]
  | 'storage'
  | 'no-ik'
  | 'unlisted'
  | 'unproven'
  | 'hopeless'
  | 'forged'
  | 'repeat';

/**
 * Whether this device has a session with a device of the peer. "unavailable": the phone is locked.
 */
export type SessionState = 'have' | 'none' | 'unavailable';

/**
 * Whether a message to a device uses the existing session, begins a new one, or isn't sent.
 * Receipts don't begin a session, unless `mayHandshake` is set.
 */
export function targetAction(
  session: SessionState,
  isReceipt: boolean,
  mayHandshake: boolean,
): 'abort' | 'reuse' | 'skip' | 'initiate' {
  if (session === 'unavailable') return 'abort';
  if (session === 'have') return 'reuse';
  return isReceipt && !mayHandshake ? 'skip' : 'initiate';
}

/**
 * Whether to send an empty receipt to a device whose messages couldn't be decrypted. Without a
 * session, the receipt begins one. If there is already a new one, only the device whose address
 * sorts first sends the receipt, unless several sessions in a row have failed.
 */
export function rehandshakeNow(
  session: SessionState,
  ownDidSortsFirst: boolean,
  round: number,
): boolean {
  if (session !== 'have') return session === 'none';
  return ownDidSortsFirst || round >= 2;
}

/**
 * Whether decrypting may have failed only because a key was missing or false. The message may still
 * be decrypted later.
 */
export const waitsForKeys = (reason: PendingReason | null | undefined): boolean =>
  ['storage', 'no-ik', 'unlisted', 'unproven'].some((waiting) => waiting === reason);

/**
 * Whether a message couldn't be decrypted because this device has no session or prekey that fits
 * it. Only such failures count towards giving up the message or its session.
 */
export const isCountable = (reason: PendingReason | null): boolean =>
  COUNTABLE_REASONS.some((countable) => countable === reason);

/**
 * Whether to stop trying to decrypt a message, because a later one from the same device was
 * decrypted, or because its one-time prekey is gone. `cutoff` is the highest `seq` decrypted from
 * that device.
 */
export function isHopeless(
  { seq, tries }: { seq: number; tries: number },
  reason: PendingReason | null,
  cutoff: number,
): boolean {
  if (!isCountable(reason)) return false;
  return seq <= cutoff || (reason === 'opk-gone' && tries >= OPK_GONE_TRIES);
}

export function retryDue(
  held: { reason: PendingReason | null; lastTry: number | null; tries: number },
  now: number,
): boolean {
  if (held.reason === 'hopeless' || held.reason === 'forged') return false;
  if (held.lastTry === null || held.tries <= 0 || !isCountable(held.reason)) return true;
  return now - held.lastTry >= growingPause(held.tries - 1, RETRY_BASE_MS, RETRY_MAX_MS);
}

export function isTerminal(
  {
    isOpened,
    blockedSince,
    firstSeen,
    reason,
  }: Pick<PendingHead, 'isOpened' | 'blockedSince' | 'firstSeen' | 'reason'>,
  now: number,
): boolean {
  const isWaiting = !isOpened || blockedSince !== null;
  // A message that only lacks keys may still be decrypted, so it waits for twice as long.
  return isWaiting && now - firstSeen >= JOURNAL_TERMINAL_MS * (waitsForKeys(reason) ? 2 : 1);
}

export function shouldJournal(message: {
  isOwnEcho: boolean;
  hasMyWrap: boolean;
  isReceipt: boolean;
  bypassDelivered: boolean;
}): boolean {
  const { isOwnEcho, hasMyWrap, isReceipt, bypassDelivered } = message;
  return hasMyWrap && !isOwnEcho && !isReceipt && !bypassDelivered;
}

/** Whether a message that can't be decrypted is shown as a line in the conversation. */
export const wantsPlaceholder = (messageType: number): boolean => messageKind(messageType).isMissed;
