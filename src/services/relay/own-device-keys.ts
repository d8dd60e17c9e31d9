import { hexToBytes } from '@noble/hashes/utils.js';
import type { DeviceKeys, KeyPair } from '@/services/crypto';
import type { DeviceSession, PrekeyPair } from '@/services/e2ee/device-record';

/** This device's keys, in the form that `services/crypto` expects. */
export interface OwnDeviceKeys extends DeviceKeys {
  /**
   * Signed prekeys other than the current one with which peers may begin a session: former ones,
   * and a new one whose upload isn't confirmed yet.
   */
  spareSpks: KeyPair[];
}

export const devKeysFromSession = (session: DeviceSession): OwnDeviceKeys => ({
  deviceId: session.deviceId,
  ik: pairOf({ sk: session.ikSk, pub: session.ikPub }),
  spk: pairOf({ sk: session.spkSk, pub: session.spkPub }),
  spkSig: hexToBytes(session.spkSig),
  opks: session.opks.map(pairOf),
  spareSpks: (session.spareSpks ?? []).map(pairOf),
});

const pairOf = ({ sk, pub }: PrekeyPair): KeyPair => ({
  secretKey: hexToBytes(sk),
  publicKey: hexToBytes(pub),
});
