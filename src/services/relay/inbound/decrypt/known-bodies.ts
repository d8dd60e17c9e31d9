import { bytesToHex } from '@noble/hashes/utils.js';
import { journalIdOf, type RelayEnvelope } from '@/services/relay/inbound/relay-envelope';

const MAX_BODIES = 5000;
const TAG_BYTES = 16;

/** The message that a body came with, by the tag at its end, and whether it didn't open. */
const known = new Map<string, { id: string; isLost: boolean }>();

/**
 * Takes down that the body belongs to this message; false when it came with another one before. Authors sign
 * the body but not the head, and seal each for one message only: whoever got one can't make it up into many.
 */
export function claimBody(envelope: RelayEnvelope, isLost = false): boolean {
  const tag = tagOf(envelope);
  const id = journalIdOf(envelope);
  const first = known.get(tag)?.id ?? id;
  known.delete(tag);
  known.set(tag, { id: first, isLost });
  const [oldest = ''] = known.keys();
  if (known.size > MAX_BODIES) known.delete(oldest);
  return first === id;
}

/** Whether the body was tried before, and nothing opened it. */
export const isBodyLost = (envelope: RelayEnvelope): boolean =>
  known.get(tagOf(envelope))?.isLost ?? false;

const tagOf = ({ bundle }: RelayEnvelope): string => bytesToHex(bundle.body.slice(-TAG_BYTES));
