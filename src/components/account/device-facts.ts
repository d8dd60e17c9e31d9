import type { Did } from '@/lib/did';
import { b64ToHex } from '@/services/store/bytes';
import type { StoreDevice } from '@/services/store/device-roster';

/** The most devices that one identity can have, as the app tells users. */
export const DEVICE_LIMIT = 10;

export interface DeviceFact extends Pick<StoreDevice, 'deviceLabel' | 'formFactor'> {
  id: string;
  /** Whether this entry is the device that the app runs on. */
  current: boolean;
  online: boolean;
  /** When the device was last active, in server time. 0 if unknown. */
  lastMs: number;
  /** The device's public signing key. Without it, the user can't remove the device. */
  signerPub?: string;
}

interface OwnDevice {
  did: Did;
  deviceId: string;
  signerPub: string;
}

interface DevicesPorts {
  loadDeviceSession(): Promise<OwnDevice | null>;
  storeListDevices(did: Did): Promise<StoreDevice[]>;
  serverTimeNow(): number;
}

export const createDevices = (ports: DevicesPorts) => async (): Promise<DeviceFact[]> => {
  const own = await ports.loadDeviceSession();
  return own ? deviceFacts(own, await ports.storeListDevices(own.did), ports.serverTimeNow()) : [];
};

/** The devices of an identity without the removed ones. */
export const deviceFacts = (
  own: Pick<OwnDevice, 'deviceId' | 'signerPub'>,
  devices: readonly StoreDevice[],
  now: number,
): DeviceFact[] =>
  devices
    .filter(({ revoked }) => !revoked)
    .map(({ deviceId, deviceLabel, formFactor, signerPub, onlineUntil, lastActiveAt }) => {
      const id = b64ToHex(deviceId);
      const current = id === own.deviceId.toLowerCase();
      return {
        id,
        deviceLabel,
        formFactor,
        current,
        online: current || now < Number(onlineUntil ?? 0),
        lastMs: Number(lastActiveAt ?? 0),
        signerPub: current ? own.signerPub : signerPub && b64ToHex(signerPub),
      };
    });

/**
 * Splits a device's label: "Android 14 · Pixel 8" is a Pixel 8 with Android 14. Some phones add the
 * name of their build, which is left out.
 */
export function deviceName(label: string): { name: string; system?: string } {
  const parts = label
    .split('·')
    .map((part) => part.trim())
    .filter((part) => part && !/[/:]/.test(part));
  return { name: parts.at(-1) ?? label, system: parts.length > 1 ? parts[0] : undefined };
}

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/**
 * Says when a device was last online: the Chinese text, which is the key of its translation, and
 * the number to put into it.
 */
export function lastSeenText(
  { current, online, lastMs }: Pick<DeviceFact, 'current' | 'online' | 'lastMs'>,
  now: number,
): [text: string, n?: number] {
  if (current) return ['当前在线'];
  if (online) return ['在线'];
  if (!lastMs) return ['最后在线 · 未知'];

  const age = now - lastMs;
  if (age < MINUTE_MS) return ['最后在线 · 刚刚'];
  if (age < HOUR_MS) return ['最后在线 · {n} 分钟前', Math.floor(age / MINUTE_MS)];
  if (age < DAY_MS) return ['最后在线 · {n} 小时前', Math.floor(age / HOUR_MS)];
  return ['最后在线 · {n} 天前', Math.floor(age / DAY_MS)];
}
