import { receivedInteger } from '@/lib/received-values';
import { isFromFuture } from '@/services/chat/display-time';

/**
 * Reads the version of a record that an identity's devices or a group's members share: the number
 * of its changes, or the time of the last one. A version from the future is false, and gives 0.
 * Each change needs a higher version, so none could follow a false one that is the highest
 * possible.
 */
export function receivedVersion(value: unknown): number {
  const version = receivedInteger(value) ?? 0;
  return isFromFuture(version) ? 0 : version;
}
