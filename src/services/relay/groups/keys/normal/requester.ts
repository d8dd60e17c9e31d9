import type { DeviceSession } from '@/services/e2ee/device-record';

/** Under this each device remembers what it has asked of a group. */
export const requesterOf = ({ did, deviceId }: DeviceSession, groupId: string): string =>
  `${did}/${deviceId}/${groupId}`;
