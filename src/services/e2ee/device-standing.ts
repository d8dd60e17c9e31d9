import type { Did } from '@/lib/did';
import { b64ToHex } from '@/services/store/bytes';
import type { DeviceSession } from './device-record';
import type { PublishTracking } from './publish-tracking';

/** A device in its identity's list on the server, with bytes in base64. */
export interface ListedDevice {
  deviceId: string;
  signerPub?: string;
  revoked?: boolean;
}

/** "evicted" is a device that was published and is gone; "unknown" says nothing either way. */
export type SelfDeviceState = 'registered' | 'revoked' | 'pending' | 'evicted' | 'unknown';

interface StandingPorts {
  storeListDevices(did: Did): Promise<ListedDevice[]>;
  /** The device body that still waits to be published. */
  pendingPublish(deviceId: string): Promise<object | null>;
}

/** What the server thinks of this device. Careful with "evicted": it signs the user out. */
export async function deviceStanding(
  { did, deviceId }: DeviceSession,
  { storeListDevices, pendingPublish }: StandingPorts,
  tracking: PublishTracking,
): Promise<SelfDeviceState> {
  const changes = tracking.changes();
  const isUnsettled = () => tracking.clockRejected() || tracking.isPublishing(deviceId);
  const wasUnsettled = isUnsettled();
  const mayBeMissing = () => wasUnsettled || tracking.changes() !== changes || isUnsettled();

  try {
    const devices = await storeListDevices(did);
    const listed = devices.find((device) => b64ToHex(device.deviceId) === deviceId.toLowerCase());
    if (listed) return listed.revoked ? 'revoked' : 'registered';
    if (mayBeMissing()) return 'pending';
    if ((await pendingPublish(deviceId)) || mayBeMissing()) return 'pending';
    // Devices only make room for others. A store without any has lost its records, or isn't the right one.
    return devices.length > 0 ? 'evicted' : 'unknown';
  } catch {
    return 'unknown';
  }
}
