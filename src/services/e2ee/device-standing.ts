import type { Did } from '@/lib/did';
import { b64ToHex } from '@/services/store/bytes';
import type { DeviceSession } from './device-record';
import type { PublishTracking } from './publish-tracking';

/** An entry in the server's list of the identity's devices. Bytes are base64. */
export interface ListedDevice {
  deviceId: string;
  signerPub?: string;
  revoked?: boolean;
}

/**
 * "revoked": the server's list of the identity's devices marks this device as revoked. "evicted":
 * the server has removed it from the list. "pending": it isn't in the list, but its keys may not
 * have been published yet, or the server has lost the whole identity. "unknown": the server didn't
 * answer, or its answer isn't conclusive.
 */
export type SelfDeviceState = 'registered' | 'revoked' | 'pending' | 'evicted' | 'unknown';

interface StandingPorts {
  storeListDevices(did: Did): Promise<ListedDevice[]>;
  /** The device's public keys, if they still have to be published on the server. Otherwise null. */
  pendingPublish(deviceId: string): Promise<object | null>;
}

/**
 * The state of this device according to the server. "evicted" must only be returned if it is
 * certain, because it signs the user out.
 */
export async function deviceStanding(
  { did, deviceId }: DeviceSession,
  { storeListDevices, pendingPublish }: StandingPorts,
  tracking: PublishTracking,
): Promise<SelfDeviceState> {
  const changes = tracking.changes();
  const wasUnsettled = tracking.clockRejected() || tracking.isPublishing(deviceId);
  const mayBeMissing = () => wasUnsettled || tracking.changes() !== changes;

  try {
    const devices = await storeListDevices(did);
    const listed = devices.find((device) => b64ToHex(device.deviceId) === deviceId.toLowerCase());
    if (listed) return listed.revoked ? 'revoked' : 'registered';
    if (mayBeMissing()) return 'pending';
    if ((await pendingPublish(deviceId)) || mayBeMissing()) return 'pending';
    // A device is only evicted to make room for another one. So an empty list means that the store
    // has lost its data, or that it is the wrong store.
    return devices.length > 0 ? 'evicted' : 'pending';
  } catch {
    return 'unknown';
  }
}
