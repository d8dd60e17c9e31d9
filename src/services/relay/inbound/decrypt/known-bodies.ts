import { bytesToHex } from '@noble/hashes/utils.js';
import { journalIdOf, type RelayEnvelope } from '@/services/relay/inbound/relay-envelope';

const MAX_BODIES = 5000;
const TAG_BYTES = 16;

/**
 * The id of the message in which each encrypted content was first received, and whether it couldn't
 * be decrypted. The keys of the map are the last bytes of the contents.
 */
const known = new Map<string, { id: string; isLost: boolean }>();

/**
 * Notes that the encrypted content belongs to this message. Returns false if another message had it
 * before: only the content is signed, so anybody could send it again as a new message.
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

/** Whether the message's encrypted content was tried before and couldn't be decrypted. */
export const isBodyLost = (envelope: RelayEnvelope): boolean =>
  known.get(tagOf(envelope))?.isLost ?? false;

const tagOf = ({ bundle }: RelayEnvelope): string => bytesToHex(bundle.body.slice(-TAG_BYTES));
