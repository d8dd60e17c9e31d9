import { chatKeyDiagnostic } from '@/core/message-deps';
import type { Did } from '@/lib/did';
import { type PreKeyBundle, verifyPreKeyBundle } from '@/services/crypto';
import { ServiceError } from '@/services/http/service-error';
import { b64ToHex } from '@/services/store/bytes';
import { postProto } from '@/services/store/post-proto';
import { resolveStoreForDid } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';
import { isFalseForOwn } from './account-iks';

/**
 * How many devices of one person are used at most. Nobody has so many, but checking each takes a
 * moment, and a store could send thousands.
 */
const MOST_DEVICES = 100;

/** The public keys of one device as the store gives them, in base64. Empty fields are left out. */
export interface StorePreKeyBundle {
  deviceId?: string;
  deviceIkPub?: string;
  signedPrekey?: { pub?: string; sig?: string };
  oneTimePrekey?: { pub?: string };
  devicecert?: { deviceIkPub?: string; deviceId?: string; did?: string; sigAcctIk?: string };
}

/**
 * Fetches the keys to begin a session with each device of an identity. Devices that the account key
 * hasn't certified are left out. The store gives each one-time prekey away only once, so don't call
 * this more often than needed.
 */
export async function getPrekeyBundle(
  did: Did,
): Promise<{ accountIkPub: string; devices: PreKeyBundle[] }> {
  const reply = await postProto<{ accountIkPub: string; devices: StorePreKeyBundle[] }>(
    await resolveStoreForDid(did),
    '/v1/users/prekey-bundle',
    { did: wireDid(did) },
  ).catch((error) => {
    throw withSubject(error, did);
  });

  const accountIkPub = b64ToHex(reply.accountIkPub ?? '');
  const bundles = (reply.devices ?? []).slice(0, MOST_DEVICES).map(toSdkBundle);
  for (const { deviceId, spkPub, opkPubs } of bundles) {
    chatKeyDiagnostic('store-bundle', { deviceId, spkPub, opks: [...opkPubs] });
  }
  if (bundles.length > 0 && (await isFalseForOwn(did, accountIkPub))) {
    return { accountIkPub, devices: [] };
  }
  const devices = bundles.filter((bundle) => verifyPreKeyBundle(bundle, accountIkPub, did));
  return { accountIkPub, devices };
}

/**
 * Converts a device's keys into the form that `services/crypto` expects, without checking any
 * signature.
 */
export function toSdkBundle(device: StorePreKeyBundle): PreKeyBundle {
  const { signedPrekey, oneTimePrekey, devicecert } = device;
  const hex = (text = '') => b64ToHex(text);
  return {
    deviceId: hex(device.deviceId ?? devicecert?.deviceId),
    ikPub: hex(device.deviceIkPub ?? devicecert?.deviceIkPub),
    spkPub: hex(signedPrekey?.pub),
    spkSig: hex(signedPrekey?.sig),
    opkPubs: oneTimePrekey?.pub ? [hex(oneTimePrekey.pub)] : [],
    cert: {
      deviceId: hex(devicecert?.deviceId ?? device.deviceId),
      ikPub: hex(devicecert?.deviceIkPub ?? device.deviceIkPub),
      did: `did:zq:${hex(devicecert?.did)}`,
      sigAcctIK: hex(devicecert?.sigAcctIk),
    },
  };
}

/**
 * Adds `subjectDid` to the error: the identity whose keys were asked for. If that identity was
 * revoked, the app must know whether it is the user's own one.
 */
function withSubject(error: unknown, subjectDid: Did): unknown {
  const isUnnamed = error instanceof ServiceError && !('subjectDid' in error);
  return isUnnamed ? Object.assign(error, { subjectDid }) : error;
}
