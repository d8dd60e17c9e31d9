import { receivedInteger } from '@/lib/received-values';
import { isFromFuture } from '@/services/chat/display-time';

/**
 * Reads the version of a record that an identity's devices or a group's members share: the number
 * of its changes, or the time of the last one. Returns 0 for a version from the future, which can't
 * be right. Each change needs a higher version, so the highest possible one would prevent all
 * further changes.
 */
export function receivedVersion(value: unknown): number {
  const version = receivedInteger(value) ?? 0;
  return isFromFuture(version) ? 0 : version;
}
