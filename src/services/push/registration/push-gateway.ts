import { hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { anonSignCanonical } from '@/services/crypto/social-crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { b64ToBytes, bytesToB64, hexToB64 } from '@/services/store/bytes';
import { concat, postStore, u64BE, utf8, wireProof } from '@/services/store/signed-request';
import { resolveStoreForDid, resolveStoreForGroup } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';

const KEY_BYTES = 32;

/** The push service's public key, with which this device encrypts its push token. */
export interface PushKey {
  keyId: number;
  pubkey: Uint8Array;
  /** When the key expires, by the servers' clocks. 0 means never. */
  notAfter: number;
}

export interface PushTokenEntry {
  deviceId: string;
  /** An empty token makes the store forget this device. */
  encToken: Uint8Array;
  encVoipToken?: Uint8Array | undefined;
  platform: string;
  channel: string;
  callPush: boolean;
  ver: number;
}

/**
 * Registers a phone for the pushes of a private group. The identity appears only in the encrypted
 * token.
 */
export interface PushBind {
  groupAddr: Uint8Array;
  groupId: string;
  /** The keys with which this user signs as a member of the group. */
  sign: { publicKey: Uint8Array; secretKey: Uint8Array };
  devTag: Uint8Array;
  encToken: Uint8Array;
  /** Tells the push service which stores keep the data of the user's identity. */
  homeHint: string;
  ver: number;
  notAfter: number;
}

export async function getPushKey(did: Did): Promise<PushKey> {
  const {
    keyId = 0,
    pubkey: wireKey = '',
    notAfter = 0,
  } = await postStore<{
    keyId: number;
    pubkey: string;
    notAfter: number | string;
  }>('push.key.get', await resolveStoreForDid(did), '/v1/push/key/get', { ownerDid: wireDid(did) });
  const pubkey = b64ToBytes(wireKey);
  if (pubkey.length !== KEY_BYTES) {
    throw new Error(`[push] GetPushKey 返回的公钥长度错(需 32B,实为 ${pubkey.length}B)`);
  }
  return { keyId, pubkey, notAfter: Number(notAfter) };
}

/**
 * Registers a device's push token. Fails if the store refuses the request's timestamp, because the
 * request isn't signed again with a corrected one.
 */
export async function putPushToken(session: DeviceSession, entry: PushTokenEntry): Promise<void> {
  const { did } = session;
  const { deviceId, encToken, encVoipToken, platform, channel, callPush, ver } = entry;
  const now = serverTimeNow();
  await postStore('push.token.put', await resolveStoreForDid(did), '/v1/push/token/put', {
    ownerDid: wireDid(did),
    entry: {
      deviceId: hexToB64(deviceId),
      encToken: bytesToB64(encToken),
      ...(encVoipToken?.length && { encVoipToken: bytesToB64(encVoipToken) }),
      ...{ platform, channel, callPush },
      ver: `${ver}`,
    },
    ...wireProof(session, now, pushTokenPutCanonical(did, deviceId, ver, now)),
  });
}

export const pushTokenPutCanonical = (
  did: Did,
  deviceId: string,
  ver: number,
  time: number,
): Uint8Array =>
  concat(
    utf8('quenda:push-token-put:v1'),
    did16(did),
    hexToBytes(deviceId),
    u64BE(ver),
    u64BE(time),
  );

export async function putPushBind(bind: PushBind): Promise<void> {
  const { groupAddr, groupId, sign, devTag, encToken, homeHint, ver, notAfter } = bind;
  const signed = pushBindPutCanonical(groupAddr, sign.publicKey, devTag, ver);
  await postStore('push.bind.put', await resolveStoreForGroup(groupAddr), '/v1/push/bind/put', {
    bind: {
      groupAddr: bytesToB64(groupAddr),
      groupId: hexToB64(groupId),
      signPub: bytesToB64(sign.publicKey),
      devTag: bytesToB64(devTag),
      encToken: bytesToB64(encToken),
      homeHint,
      ver: `${ver}`,
      notAfter: `${notAfter}`,
    },
    sigSigner: bytesToB64(anonSignCanonical(sign.secretKey, signed)),
    timestamp: `${serverTimeNow()}`,
  });
}

export function pushBindPutCanonical(
  groupAddr: Uint8Array,
  signPub: Uint8Array,
  devTag: Uint8Array,
  ver: number,
): Uint8Array {
  const parts = [
    { name: 'group_addr', bytes: groupAddr, length: 32 },
    { name: 'sign_pub', bytes: signPub, length: 32 },
    { name: 'dev_tag', bytes: devTag, length: 16 },
  ];
  for (const { name, bytes, length } of parts) {
    if (bytes.length !== length) {
      throw new Error(`[push] ${name} 需 ${length}B,实为 ${bytes.length}B`);
    }
  }
  return concat(utf8('quenda:push-bind-put:v1'), groupAddr, signPub, devTag, u64BE(ver));
}
