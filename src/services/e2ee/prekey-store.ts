import { bytesToHex } from '@noble/hashes/utils.js';
import { didHex } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { KeyPair } from '@/services/crypto';
import type { DeviceSession, PrekeyPair } from './device-record';
import { type DeviceSlots, isSuspended, recordIn } from './device-slots';

const inactive = () => new CodedError('ERR_INACTIVE_DEVICE_SESSION');

interface Neighbours {
  slots: DeviceSlots;
  announce(session: DeviceSession): void;
  loadDeviceSession(): Promise<DeviceSession | null>;
}

export type PrekeyStore = ReturnType<typeof createPrekeyStore>;

/**
 * Changes a device's prekeys, with which others begin a session with it, directly in storage: the
 * `DeviceSession` that a caller holds may be outdated. Secret keys are stored before their public
 * keys are uploaded, because others may use those at once.
 */
export function createPrekeyStore({ slots, announce, loadDeviceSession }: Neighbours) {
  return {
    loadDeviceSession,

    /** Uploads, replacements and rotations of prekeys must run in this queue. */
    inTurn: createQueue(),

    async storedVersion({ did, deviceId }: DeviceSession): Promise<DeviceSession> {
      const slot = await slots.read(did);
      if (!slot || isSuspended(slot) || slot.deviceId !== deviceId) throw inactive();
      return slot;
    },

    /**
     * If the device is already stored, replaces the prekeys in `session` by the stored ones, which
     * are newer. If the storage can't be read, the given prekeys stay, so that the identity can
     * still be saved.
     */
    async withStoredPrekeys(session: DeviceSession): Promise<DeviceSession> {
      const stored = recordIn(await slots.read(session.did).catch(() => null));
      if (stored?.deviceId !== session.deviceId) return session;
      const { spkPub, spkSk, spkSig, spareSpks, opks, formerOwners } = stored;
      return { ...session, spkPub, spkSk, spkSig, spareSpks, opks, formerOwners };
    },

    /**
     * Changes the stored prekeys. This also works for an identity that has signed out, because it
     * may use the keys again.
     */
    changePrekeys: (
      { did, deviceId }: DeviceSession,
      change: (stored: DeviceSession) => Partial<DeviceSession>,
    ): Promise<void> =>
      slots.inTurn(async () => {
        const slot = await slots.read(did);
        const stored = recordIn(slot);
        if (!stored || stored.deviceId !== deviceId) throw inactive();

        const updated = { ...stored, ...change(stored) };
        if (isSuspended(slot)) return slots.write(did, { ...slot, suspended: updated });
        await slots.write(did, updated);
        if ((await slots.activeBody()) === didHex(did)) announce(updated);
      }),
  };
}

export const prekeyPair = ({ secretKey, publicKey }: KeyPair): PrekeyPair => ({
  sk: bytesToHex(secretKey),
  pub: bytesToHex(publicKey),
});

export async function numberAt(
  { kvGet }: { kvGet(key: string): Promise<unknown> },
  key: string,
): Promise<number | undefined> {
  const stored = await kvGet(key);
  return typeof stored === 'number' ? stored : undefined;
}
