import { compare } from 'uint8arrays/compare';
import { hlcCompare } from '@/services/relay/addresses';
import { journalIdOf, type RelayEnvelope } from '@/services/relay/inbound/relay-envelope';

/** Sorts messages in the order in which conversations show them and stores keep them. */
export const sortByOrder = (envelopes: readonly RelayEnvelope[]): RelayEnvelope[] =>
  [...envelopes].sort(
    (a, b) => hlcCompare(a.hlc, b.hlc) || compare(a.deviceId, b.deviceId) || a.seq - b.seq,
  );

export function orderAndDedup(envelopes: readonly RelayEnvelope[]): RelayEnvelope[] {
  const first = new Map<string, RelayEnvelope>();
  for (const envelope of envelopes) {
    const id = journalIdOf(envelope);
    if (!first.has(id)) first.set(id, envelope);
  }
  return sortByOrder(Array.from(first.values()));
}
