import { receivedInteger } from '@/lib/received-values';
import { isFromFuture } from '@/services/chat/display-time';

/**
 * Reads the version of a record that an identity's devices or a group's members share. Versions
 * count the changes or are the time of the last one, so a version from the future is false, and
 * gives 0. Stores only accept a change with a higher version. After the highest number, a record
 * could never be changed again.
 */
export function receivedVersion(value: unknown): number {
  const version = receivedInteger(value) ?? 0;
  return isFromFuture(version) ? 0 : version;
}
