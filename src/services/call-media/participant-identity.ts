import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';

/**
 * Rooms know everybody by a text: the DID alone, or "did#device", where the device is its id in hex.
 */
const SEPARATOR = '#';

/** With it, the server of a 1:1 meeting gives each device an identity of its own. */
export const ONE_TO_ONE_CLIENT_VERSION = '0.6.1';

export const deviceParticipantIdentity = (did: Did, deviceId: Uint8Array): string =>
  `${did}${SEPARATOR}${bytesToHex(deviceId)}`;

/** As the identity has it, not brought to its canonical form. */
export const didOfIdentity = (identity: string): Did => identity.split(SEPARATOR, 1)[0] ?? '';

export const isDeviceIdentity = (identity: string): boolean => identity.includes(SEPARATOR);

export const isOwnIdentity = (identity: string, did: Did, deviceId: Uint8Array): boolean =>
  identity === did || identity === deviceParticipantIdentity(did, deviceId);

/** All devices of somebody who are in a room. */
export const participantsOfDid = <Participant extends { readonly identity: string }>(
  participants: Iterable<Participant>,
  did: Did,
): Participant[] =>
  [...participants].filter(({ identity }) => identity === did || didOfIdentity(identity) === did);
