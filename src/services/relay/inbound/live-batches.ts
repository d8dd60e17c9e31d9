import type { DecryptorDeps } from '@/services/relay/decryptor';
import { withSessionLock } from '@/services/relay/session-lock';
import { type ReceiveOptions, receiveBatch } from './receive-batch';
import { type PeerDeviceAddress, type RelayEnvelope, senderAddress } from './relay-envelope';

type Priority = 'high' | undefined;
type Received = ReturnType<typeof receiveBatch>;

/**
 * How many live messages are decrypted together. The first one appears only after the last one was
 * decrypted, so there must not be too many.
 */
const MOST_AT_ONCE = 50;

interface LiveBatch {
  deps: DecryptorDeps;
  device: PeerDeviceAddress;
  envelopes: RelayEnvelope[];
  received?: Received;
}

/**
 * The batch at the end of the live messages that wait for the session lock. Messages never join an
 * earlier batch, because they would overtake others, which they may depend on.
 */
let last: LiveBatch | undefined;

/**
 * Decrypts a live message, together with those of the same device that also wait for the session
 * lock. Decrypting one takes little time, but saving the journal and the session afterwards takes
 * long. The call for the first message of a batch returns all of them, and the other calls return
 * none.
 */
export async function receiveTogether(
  envelope: RelayEnvelope,
  priority: Priority,
  options: ReceiveOptions,
): Received {
  const { deps } = options;
  const device = senderAddress(envelope);
  const earlier = last?.deps === deps && last.device === device ? last : undefined;
  if (earlier && earlier.envelopes.length < MOST_AT_ONCE) {
    earlier.envelopes.push(envelope);
    const received = await earlier.received?.catch(() => undefined);
    if (received?.outcome === 'committed') return { ...received, messages: [] };
    // If the batch has failed, each of its messages is decrypted again by itself, except the first
    // one. That one comes with the next pull, which begins soon, because the others show that a
    // message before them is missing.
    return receiveAlone(envelope, priority, options);
  }

  const batch: LiveBatch = { deps, device, envelopes: [envelope] };
  last = batch;
  batch.received = inLock(priority, options, () => {
    if (last === batch) last = undefined;
    return batch.envelopes;
  });
  return batch.received;
}

/** Decrypts a live message by itself, so that it needn't wait for others, nor they for it. */
export function receiveAlone(
  envelope: RelayEnvelope,
  priority: Priority,
  options: ReceiveOptions,
): Received {
  last = undefined;
  return inLock(priority, options, () => [envelope]);
}

const inLock = (
  priority: Priority,
  options: ReceiveOptions,
  takeEnvelopes: () => readonly RelayEnvelope[],
): Received =>
  withSessionLock(
    () => {
      options.mark('lock_acquired');
      return receiveBatch(takeEnvelopes(), options);
    },
    { priority, ikPub: options.deps.ikPub },
  );
