import { bytesToHex } from '@noble/hashes/utils.js';
import { journalIdOf, type RelayEnvelope } from '@/services/relay/inbound/relay-envelope';

const MAX_BODIES = 5000;
const TAG_BYTES = 16;

/** The message that a body came with, by the tag at its end. */
const known = new Map<string, string>();

/**
 * Takes down that the body belongs to this message; false when it came with another one before. Authors sign
 * the body but not the head, and seal each for one message only: whoever got one can't make it up into many.
 */
export function claimBody(envelope: RelayEnvelope): boolean {
  const tag = bytesToHex(envelope.bundle.body.slice(-TAG_BYTES));
  const id = journalIdOf(envelope);
  const first = known.get(tag) ?? id;
  known.delete(tag);
  known.set(tag, first);
  const [oldest = ''] = known.keys();
  if (known.size > MAX_BODIES) known.delete(oldest);
  return first === id;
}
