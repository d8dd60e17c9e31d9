import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { postProto } from './post-proto';
import { resolveStoreForAccount } from './store-route';
import { wireDid } from './wire-did';

/** The public record of an identity's device. Bytes are in base64, times are decimal texts. */
export interface StoreDevice {
  deviceId: string;
  signerPub?: string;
  revoked?: boolean;
  lastActiveAt?: string;
  onlineUntil?: string;
  deviceLabel?: string;
  formFactor?: string;
}

const reads = createSharedRuns<StoreDevice[]>();
/**
 * The lists that `warmStoreDevices` reads as soon as the user calls somebody, so that the invite
 * needn't wait for them later.
 */
const warmUps = new Map<DidHex, { at: number; run: Promise<StoreDevice[]> }>();

const read = (did: Did): Promise<StoreDevice[]> =>
  reads.run(bodyOf(did), async () => {
    const store = await resolveStoreForAccount(did);
    const query = { did: wireDid(did) };
    const reply = await postProto<{ devices: StoreDevice[] }>(store, '/v1/devices', query);
    return reply.devices ?? [];
  });

async function warmed(body: DidHex, maxStaleMs: number): Promise<StoreDevice[] | undefined> {
  const warmUp = warmUps.get(body);
  const age = warmUp ? serverTimeNow() - warmUp.at : Number.POSITIVE_INFINITY;
  if (!warmUp || age > maxStaleMs) return undefined;
  try {
    const devices = await warmUp.run;
    const found = `${age} ms, devices ${devices.length}`;
    console.log(`[store] device roster reused from dial-time warm-up, age ${found}`);
    return devices;
  } catch (error) {
    console.warn('[store] warmed device roster unusable, reading fresh:', messageOf(error));
    return undefined;
  }
}

/**
 * Returns the devices of an identity. With `maxStaleMs`, a list that `warmStoreDevices` has read is
 * used if it isn't older than this.
 */
export async function storeListDevices(
  did: Did,
  { maxStaleMs }: { maxStaleMs?: number } = {},
): Promise<StoreDevice[]> {
  const body = bodyOf(did);
  const known = maxStaleMs === undefined ? undefined : await warmed(body, maxStaleMs);
  return (known ?? (await read(did))).map((device) => ({ ...device }));
}

export function warmStoreDevices(did: Did): void {
  const body = bodyOf(did);
  const warmUp = { at: serverTimeNow(), run: read(did) };
  warmUps.set(body, warmUp);
  warmUp.run.catch((error) => {
    if (warmUps.get(body) === warmUp) warmUps.delete(body);
    console.warn('[store] device roster warm-up failed:', messageOf(error));
  });
}

/**
 * Removes the cached list of an identity's devices. Call this when they change, so that later
 * callers don't get an old list.
 */
export function forgetDevices(did: Did): void {
  reads.forget(bodyOf(did));
  warmUps.delete(bodyOf(did));
}
