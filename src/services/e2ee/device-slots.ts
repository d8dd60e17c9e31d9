import { type Did, type DidHex, didHex } from '@/lib/did';
import { createQueue } from '@/lib/queue';
import { parseSecretJson } from '@/lib/secret-json';
import type { DeviceSession } from './device-record';

const ACTIVE_KEY = 'device.session.current';
/** The storage key that old versions of the app used. They supported only one identity. */
const LEGACY_KEY = 'device.session.v1';

const slotKey = (did: Did | DidHex) => `${LEGACY_KEY}.${didHex(did)}`;

/**
 * The keys of an identity that has signed out. They can be used again when it signs in, but only on
 * this installation of the app.
 */
interface SuspendedSlot {
  suspended: DeviceSession;
  installTag: string;
}

type Slot = DeviceSession | SuspendedSlot;

export const isSuspended = (slot: Slot | null): slot is SuspendedSlot =>
  slot !== null && 'suspended' in slot;

export const recordIn = (slot: Slot | null): DeviceSession | null =>
  isSuspended(slot) ? slot.suspended : slot;

export interface SlotPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  secureGet(key: string): Promise<string | null>;
  secureSet(key: string, text: string): Promise<void>;
  secureRemove(key: string): Promise<void>;
  isOfThisInstallation(key: string): Promise<boolean>;
}

export type DeviceSlots = ReturnType<typeof createDeviceSlots>;

/** Stores the device keys of each identity separately, and remembers the active identity. */
export function createDeviceSlots(ports: SlotPorts) {
  let migration: Promise<void> | undefined;

  async function activeBody(): Promise<DidHex | null> {
    return ((await ports.kvGet(ACTIVE_KEY)) as DidHex | null) || null;
  }

  async function setActive(did: Did | DidHex): Promise<void> {
    const active = await activeBody().catch(() => null);
    // The entry is only written if it changes, because this runs at each start and must also work
    // when the disk is full.
    if (active !== didHex(did)) await ports.kvSet(ACTIVE_KEY, didHex(did));
  }

  async function moveLegacyRecord(): Promise<void> {
    const text = await ports.secureGet(LEGACY_KEY);
    if (!text) return;
    const { did, ikPub } = Object(parseSecretJson(text)) as Partial<DeviceSession>;
    if (!did || !ikPub) return;

    const kept = await ports.secureGet(slotKey(did));
    if (!kept) await ports.secureSet(slotKey(did), text);
    if ((!kept || kept === text) && !(await activeBody())) await setActive(did);
    await ports.secureRemove(LEGACY_KEY);
  }

  return {
    /** Every change of this device's stored keys must run in this queue. */
    inTurn: createQueue(),

    /**
     * Moves device keys from where an old version of the app stored them. This runs once after each
     * start of the app, and again if it has failed.
     */
    migrate(): Promise<void> {
      migration ??= moveLegacyRecord().catch((error) => {
        migration = undefined;
        throw error;
      });
      return migration;
    },

    async read(did: Did | DidHex): Promise<Slot | null> {
      const text = await ports.secureGet(slotKey(did));
      return text ? (parseSecretJson(text) as Slot) : null;
    },

    isOfThisInstallation: (did: Did) => ports.isOfThisInstallation(slotKey(did)),
    write: (did: Did, slot: Slot) => ports.secureSet(slotKey(did), JSON.stringify(slot)),
    remove: (did: Did | DidHex) => ports.secureRemove(slotKey(did)),

    activeBody,
    setActive,
    clearActive: () => ports.kvRemove(ACTIVE_KEY),
  };
}
