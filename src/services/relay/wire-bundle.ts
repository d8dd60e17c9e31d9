/**
 * The wire format of a `SealedEnvelope`. A "wrap" is the key of the message's body, encrypted for
 * one device:
 *
 *     32 bytes  ratchet key
 *      4 bytes  messages in the sender's previous chain, big-endian
 *      4 bytes  number of this message in the current chain, big-endian
 *     the rest  encrypted key of the body
 */
import { bytesToHex, concatBytes, hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { didHex } from '@/lib/did';
import type { RatchetHeader, SealedEnvelope, X3dhInitMessage } from '@/services/crypto';
import { grantToWire } from '@/services/wire/grant-to-wire';
import type { Bundle, HelloParams, Wrap } from '@/services/wire/relay-codec';
import { helloFromInit } from './hello-params';

const KEY_BYTES = 32;
const HEADER_BYTES = 40;

/**
 * How many of a message's encrypted keys this device tries to decrypt. Honest senders make one for
 * each device. A hostile sender could add thousands that each move the ratchet a thousand steps,
 * which would block the app.
 */
const MAX_TRIES = 16;

/**
 * The device for which one of a message's encrypted keys is meant. Lists of targets have the same
 * order as the keys.
 */
export interface WrapTarget {
  deviceId: Uint8Array;
  /** The handshake that begins the session. It is sent until the receiving device has answered. */
  init?: X3dhInitMessage;
}

type SealedWrap = SealedEnvelope['wraps'][number];

type MaybeBundle = Pick<Bundle, 'wraps'> | null | undefined;

export function sdkBundleToWire(
  { senderId, body, bodyNonce, wraps, sigSigner, grant }: SealedEnvelope,
  targets: readonly WrapTarget[] = [],
): Bundle {
  return {
    senderId: hexToBytes(didHex(senderId)),
    body,
    wraps: wraps.map((wrap, index) => packWrap(wrap, targets[index])),
    sigSigner,
    grant: grantToWire(grant),
    bodyNonce,
  };
}

/**
 * Converts a received message into the form that `services/crypto` expects, with only the encrypted
 * keys that this device should try. DIDs are written as the sender signed them: lower-case, with
 * "did:zq:".
 */
export function wireBundleToSdk(bundle: Bundle, deviceHex?: string): SealedEnvelope {
  const { senderId, body, wraps, sigSigner, grant, bodyNonce } = bundle;
  if (!grant) throw new Error('wire bundle 缺 grant');
  return {
    senderId: didOf(senderId),
    body,
    bodyNonce: bodyNonce ?? new Uint8Array(),
    wraps: orderWrapsForDevice(wraps, deviceHex).slice(0, MAX_TRIES).map(unpackWrap),
    sigSigner,
    grant: {
      signerPub: bytesToHex(grant.signerPub),
      did: didOf(grant.did),
      sigAcctIK: bytesToHex(grant.sigAcctIk),
    },
  };
}

/**
 * Which of a message's encrypted keys a device should try: first its own, then those that name no
 * device. If there are neither, all.
 */
export function orderWrapsForDevice(wraps: readonly Wrap[], deviceHex?: string): readonly Wrap[] {
  if (!deviceHex) return wraps;
  const own = wraps.filter(isFor(deviceHex));
  const candidates = [...own, ...wraps.filter((wrap) => !isTagged(wrap))];
  return candidates.length > 0 ? candidates : wraps;
}

export const findWrapHello = (bundle: MaybeBundle, deviceHex: string): HelloParams | undefined =>
  bundle?.wraps.find(isFor(deviceHex))?.hello;

/** Whether a message names the devices that it is for, and this one isn't among them. */
export const messageNotForDevice = ({ wraps }: Pick<Bundle, 'wraps'>, deviceHex: string): boolean =>
  wraps.some(isTagged) && !wraps.some(isFor(deviceHex));

export const hasWrapForDevice = (bundle: MaybeBundle, deviceHex: string): boolean =>
  wrapIndexForDevice(bundle, deviceHex) >= 0;

/** The index of the message's encrypted key for the device `deviceHex`. -1 if there is none. */
export const wrapIndexForDevice = (bundle: MaybeBundle, deviceHex: string): number =>
  bundle?.wraps.findIndex(isFor(deviceHex)) ?? -1;

/**
 * Returns the header of the message's key that is encrypted for this device, or of the first key if
 * none names a device. It contains the message's number in the sender's chain. Null if there is no
 * such key, or if it is damaged.
 */
export function drHeaderForDevice(bundle: MaybeBundle, deviceHex: string): RatchetHeader | null {
  const wraps = bundle?.wraps ?? [];
  const wrap = wraps.some(isTagged) ? wraps.find(isFor(deviceHex)) : wraps[0];
  return wrap && wrap.wrap.length >= HEADER_BYTES ? unpackWrap(wrap).header : null;
}

/**
 * Whether this device sent the message. Without `ownDeviceId`: whether any of the user's devices
 * did.
 */
export function isOwnEcho(
  { sender, deviceId }: { sender: Uint8Array; deviceId: Uint8Array },
  ownDid: Uint8Array,
  ownDeviceId?: Uint8Array,
): boolean {
  return equals(sender, ownDid) && (!ownDeviceId?.length || equals(deviceId, ownDeviceId));
}

const didOf = (body: Uint8Array): string => `did:zq:${bytesToHex(body)}`;

const isTagged = ({ tag }: Wrap): boolean => Boolean(tag?.length);

/** The id of the device that an encrypted key is for. Null if it names none. */
const deviceOf = ({ tag }: Wrap): string | null => (tag?.length ? bytesToHex(tag) : null);

function isFor(deviceHex: string): (wrap: Wrap) => boolean {
  const wanted = deviceHex.toLowerCase();
  return (wrap) => deviceOf(wrap) === wanted;
}

function packWrap({ header, ct }: SealedWrap, target?: WrapTarget): Wrap {
  const counters = new DataView(new ArrayBuffer(HEADER_BYTES - KEY_BYTES));
  counters.setUint32(0, header.pn);
  counters.setUint32(4, header.n);
  return {
    ...(target?.deviceId.length && { tag: target.deviceId }),
    wrap: concatBytes(hexToBytes(header.dhPub), new Uint8Array(counters.buffer), ct),
    ...(target?.init && { hello: helloFromInit(target.init) }),
  };
}

/** Reads an encrypted key. Never throws: one that is too short only fails when it is decrypted. */
function unpackWrap({ wrap }: Wrap): SealedWrap {
  const header = new Uint8Array(HEADER_BYTES);
  header.set(wrap.subarray(0, HEADER_BYTES));
  const counters = new DataView(header.buffer, KEY_BYTES);
  return {
    header: {
      dhPub: bytesToHex(wrap.subarray(0, KEY_BYTES)),
      pn: counters.getUint32(0),
      n: counters.getUint32(4),
    },
    ct: wrap.subarray(HEADER_BYTES),
  };
}
