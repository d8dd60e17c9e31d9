import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { b64ToHex } from '@/services/store/bytes';
import type { DeviceSession } from './device-record';
import { type DeviceSlots, isSuspended } from './device-slots';
import type { ListedDevice } from './device-standing';
import type { PublishTracking } from './publish-tracking';

export interface SuspensionPorts {
  installTagB64(did: Did): Promise<string>;
  storeListDevices(did: Did): Promise<ListedDevice[]>;
}

interface Neighbours {
  slots: DeviceSlots;
  tracking: PublishTracking;
  /** Makes the app use these device keys and the identity that they belong to. */
  enter(session: DeviceSession): void;
  announce(session: DeviceSession): void;
}

const changed = () => new CodedError('ERR_DEVICE_SESSION_CHANGED');
const unconfirmed = () => new CodedError('ERR_DEVICE_REGISTRATION_UNCONFIRMED');

/** Keeps the device keys after signing out, so that signing in again doesn't add another device. */
export function createSuspendedDevices(
  ports: SuspensionPorts,
  { slots, tracking, enter, announce }: Neighbours,
) {
  /**
   * The sessions that `recoverSuspendedDevice` has returned. When one of them is saved, the device
   * keys that were kept at the sign-out are used again.
   */
  const recovered = new WeakSet<DeviceSession>();

  /**
   * Returns the device keys that were kept at the sign-out. Throws if they were replaced or are in
   * use again.
   */
  async function suspendedSlot({ did, deviceId, signerPub }: DeviceSession) {
    const slot = await slots.read(did);
    if (
      !isSuspended(slot) ||
      slot.suspended.deviceId !== deviceId ||
      slot.suspended.signerPub !== signerPub
    ) {
      throw changed();
    }
    return slot;
  }

  /**
   * Whether the server still lists the device and hasn't revoked it. Rejects if the answer may be
   * outdated or names another signing key.
   */
  async function confirmedByServer({ did, deviceId, signerPub }: DeviceSession): Promise<boolean> {
    const changes = tracking.changes();
    const devices = await ports.storeListDevices(did);
    const listed = devices.find((device) => b64ToHex(device.deviceId) === deviceId);
    // If this phone has published device keys while the server's list of devices was loading, that
    // list may be outdated.
    if (tracking.isPublishing(deviceId) || tracking.changes() !== changes) throw unconfirmed();
    if (!listed || listed.revoked) return false;
    if (!listed.signerPub || b64ToHex(listed.signerPub) !== signerPub) throw unconfirmed();
    return true;
  }

  async function restoreActive(previous: string | null, did: Did): Promise<void> {
    const body = didHex(did);
    if (previous === body || (await slots.activeBody()) !== body) return;
    await (previous ? slots.setActive(previous) : slots.clearActive());
  }

  return {
    isRecoveredSession: (session: DeviceSession): boolean => recovered.has(session),

    suspendDeviceSessionForDid: (did: Did): Promise<void> =>
      slots.inTurn(async () => {
        await slots.migrate();
        const slot = await slots.read(did);
        if (!slot || isSuspended(slot)) return;
        await slots.write(did, { suspended: slot, installTag: await ports.installTagB64(did) });
      }),

    /**
     * Returns the device whose keys this installation of the app kept when the identity signed out.
     * Null if there is none, or if the server has removed or revoked it.
     */
    async recoverSuspendedDevice(did: Did): Promise<DeviceSession | null> {
      const slot = await slots.read(did);
      if (!isSuspended(slot)) return null;
      if (slot.suspended.did !== did) throw new CodedError('ERR_DEVICE_SESSION_IDENTITY');
      if (slot.installTag !== (await ports.installTagB64(did))) return null;
      if (!(await confirmedByServer(slot.suspended))) return null;

      const { suspended } = await suspendedSlot(slot.suspended);
      recovered.add(suspended);
      return suspended;
    },

    /**
     * Makes this phone use the device keys again that it kept at the sign-out and that
     * `recoverSuspendedDevice` has returned. Throws and undoes this if `canReactivate` returns
     * false.
     */
    async reactivate(session: DeviceSession, canReactivate?: () => boolean): Promise<void> {
      const ensureWanted = () => {
        if (canReactivate && !canReactivate()) throw changed();
      };
      const slot = await suspendedSlot(session);
      const { did } = session;
      const previous = canReactivate ? await slots.activeBody() : null;
      ensureWanted();
      try {
        await slots.setActive(did);
        ensureWanted();
        await slots.write(did, slot.suspended);
        if (canReactivate && !canReactivate()) {
          await slots.write(did, slot);
          throw changed();
        }
      } catch (error) {
        if (canReactivate) {
          await restoreActive(previous, did).catch(logFailure('[device] 当前身份未能恢复:'));
        }
        throw error;
      }
      enter(slot.suspended);
      announce(slot.suspended);
    },
  };
}
