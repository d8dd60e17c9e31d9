import type { DecryptorDeps } from '@/services/relay/decryptor';
import { withSessionLock } from '@/services/relay/session-lock';
import { type ReceiveOptions, receiveBatch } from './receive-batch';
import { type PeerDeviceAddress, type RelayEnvelope, senderAddress } from './relay-envelope';

type Priority = 'high' | undefined;
type Received = ReturnType<typeof receiveBatch>;

/** A limit, because the first message of a batch shows only after the last one was opened. */
const MOST_AT_ONCE = 50;

interface LiveBatch {
  deps: DecryptorDeps;
  envelopes: RelayEnvelope[];
  received?: Received;
}

/** For each sending device, the batch that waits for the session lock. */
const waiting = new Map<PeerDeviceAddress, LiveBatch>();

/**
 * Opens a live message, together with those of the same device that also wait for the session lock.
 * Opening one takes little time, but saving the journal and the session afterwards takes long. The
 * call for the first message of a batch gives all of them, and the other calls give none.
 */
export async function receiveTogether(
  envelope: RelayEnvelope,
  priority: Priority,
  options: ReceiveOptions,
): Received {
  const { deps } = options;
  const device = senderAddress(envelope);
  const earlier = waiting.get(device);
  if (earlier?.deps === deps && earlier.envelopes.length < MOST_AT_ONCE) {
    earlier.envelopes.push(envelope);
    const received = await earlier.received;
    return received && { ...received, messages: [] };
  }

  const batch: LiveBatch = { deps, envelopes: [envelope] };
  waiting.set(device, batch);
  batch.received = inLock(priority, options, () => {
    if (waiting.get(device) === batch) waiting.delete(device);
    return batch.envelopes;
  });
  return batch.received;
}

/** Opens a live message by itself, so that it can be merged without waiting for others. */
export function receiveAlone(
  envelope: RelayEnvelope,
  priority: Priority,
  options: ReceiveOptions,
): Received {
  // Later messages of the device must not join a batch that is opened before this one.
  waiting.delete(senderAddress(envelope));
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
