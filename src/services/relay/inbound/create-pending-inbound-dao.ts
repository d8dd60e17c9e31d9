import type { PendingReason } from './protocol-policy';

/** A received message that waits: without plaintext to be opened, with plaintext to be merged. */
export interface PendingInboundItem {
  /** The message's row id: sending device, ":" and sequence number. */
  id: string;
  /** The other party of the conversation; empty when the message names none. */
  peerDid: string;
  senderHex: string;
  deviceHex: string;
  seq: number;
  messageType: number;
  /** The whole encoded relay message, since opening it later needs more than its bundle. */
  wire: Uint8Array;
  tries: number;
  /** Server time in milliseconds, like `lastTry`. */
  firstSeen: number;
  lastTry: number | null;
  plaintext: Uint8Array | null;
  /** Why it didn't open the last time. */
  reason: PendingReason | null;
  /** Generation of the sending device's ratchet session; -1 when it isn't known. */
  gen: number;
}

/** A message on its way into the journal. */
export type NewPendingInboundItem = Omit<PendingInboundItem, 'tries' | 'firstSeen' | 'lastTry'>;
