import { hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import {
  type DeviceCert,
  type DeviceKeys,
  type Grant,
  generateDeviceKeys,
  generateSignerKey,
  type KeyPair,
  signDeviceCert,
  signGrant,
  signPayload,
} from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import type { DeviceRecord } from '@/services/store/account-calls';
import { bytesToB64, concatU8, hexToB64, toHex, u64BE, utf8 } from '@/services/store/bytes';
import { wireDid } from '@/services/store/wire-did';

/** What the store gets to know about a new device, even if it isn't the identity's first. */
export type FirstDevice = DeviceRecord;

export interface DeviceFacts {
  deviceLabel(): string;
  deviceFormFactor(): string;
  installTagB64(did: Did): Promise<string>;
}

interface EnrollmentPorts extends DeviceFacts {
  serverTimeNow(): number;
  storeRevokeDevice(did: Did, body: object): Promise<unknown>;
}

/** Makes this phone a device of an identity. This needs the account key. */
export function createDeviceEnrollment(ports: EnrollmentPorts) {
  /** Removes the device whose public signing key is `signerPub` from the identity. */
  async function revokeDeviceWithIk(
    accountIk: KeyPair,
    did: Did,
    signerPub: string,
  ): Promise<void> {
    const now = ports.serverTimeNow();
    const signed = concatU8(
      utf8('quenda:revoke-dev:v1'),
      did16(did),
      hexToBytes(signerPub),
      u64BE(now),
    );
    await ports.storeRevokeDevice(did, {
      did: bytesToB64(did16(did)),
      signerPub: hexToB64(signerPub),
      timestamp: String(now),
      sigAcctIk: bytesToB64(signPayload(accountIk, signed)),
    });
  }

  return {
    /** Creates a device's keys and its record for the store, but doesn't save or send them. */
    buildFirstDevice(accountIk: KeyPair, did: Did) {
      const keys = generateDeviceKeys();
      const signer = generateSignerKey();
      const cert = signDeviceCert(accountIk, keys, did);
      const grant = signGrant(accountIk, toHex(signer.publicKey), did);
      return describeDevice({ did, keys, signer, cert, grant }, ports);
    },

    revokeDeviceWithIk,

    /**
     * Revokes the device as which this phone was registered before. If the new one wasn't
     * published, the old one stays, so that the identity has a device. Never rejects.
     */
    async revokeSupersededDevice(
      accountIk: KeyPair,
      did: Did,
      previousSignerPub: string | undefined,
      isPublished: boolean,
    ): Promise<void> {
      if (!isPublished) {
        console.warn('[zklogin] 新设备登记未成功 → **不吊销**旧设备(否则本账号将无任何活跃设备)');
        return;
      }
      if (!previousSignerPub) return;
      await revokeDeviceWithIk(accountIk, did, previousSignerPub).then(
        () => console.log('[zklogin] 已吊销旧设备:', previousSignerPub.slice(0, 8)),
        logFailure('[zklogin] 吊销旧设备失败(不阻断,LRU 会兜底淘汰):'),
      );
    },
  };
}

interface NewDevice {
  did: Did;
  keys: DeviceKeys;
  signer: KeyPair;
  cert: DeviceCert;
  grant: Grant;
}

/**
 * Returns a new device's public record, which the store gets, and its secret keys, which stay on
 * the device.
 */
export async function describeDevice(
  { did, keys, signer, cert, grant }: NewDevice,
  { deviceLabel, deviceFormFactor, installTagB64 }: DeviceFacts,
): Promise<{ firstDevice: FirstDevice; session: DeviceSession }> {
  const { deviceId, ik, spk, spkSig, opks } = keys;
  return {
    firstDevice: {
      deviceId: hexToB64(deviceId),
      deviceIkPub: bytesToB64(ik.publicKey),
      signedPrekey: { id: 1, pub: bytesToB64(spk.publicKey), sig: bytesToB64(spkSig) },
      oneTimePrekeys: opks.map((opk, place) => ({ id: place + 1, pub: bytesToB64(opk.publicKey) })),
      signerPub: bytesToB64(signer.publicKey),
      devicecert: {
        deviceIkPub: hexToB64(cert.ikPub),
        deviceId: hexToB64(cert.deviceId),
        did: wireDid(did),
        sigAcctIk: hexToB64(cert.sigAcctIK),
      },
      deviceLabel: deviceLabel(),
      formFactor: deviceFormFactor(),
      installTag: await installTagB64(did),
    },
    session: {
      did,
      deviceId,
      signerSk: toHex(signer.secretKey),
      signerPub: toHex(signer.publicKey),
      ikSk: toHex(ik.secretKey),
      ikPub: toHex(ik.publicKey),
      spkSk: toHex(spk.secretKey),
      spkPub: toHex(spk.publicKey),
      spkSig: toHex(spkSig),
      opks: opks.map((opk) => ({ sk: toHex(opk.secretKey), pub: toHex(opk.publicKey) })),
      grant: { signerPub: grant.signerPub, did: grant.did, sigAcctIK: grant.sigAcctIK },
      signedInAt: serverTimeNow(),
    },
  };
}
