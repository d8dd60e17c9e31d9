import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { NOBODY, receivedDid } from '@/lib/received-values';

/** Participants in a media room are named "did#device", with the device's id in hex, or "did". */
const SEPARATOR = '#';

/**
 * The client version that this device reports in 1:1 calls. From this version on, the server names
 * participants by DID and device, and not only by DID.
 */
export const ONE_TO_ONE_CLIENT_VERSION = '0.6.1';

export const deviceParticipantIdentity = (did: Did, deviceId: Uint8Array): string =>
  `${did}${SEPARATOR}${bytesToHex(deviceId)}`;

/** The DID in a participant's name, which the server chooses. */
export const didOfIdentity = (identity: string): Did =>
  receivedDid(identity.split(SEPARATOR, 1)[0]) ?? NOBODY;

export const isDeviceIdentity = (identity: string): boolean => identity.includes(SEPARATOR);

export const isOwnIdentity = (identity: string, did: Did, deviceId: Uint8Array): boolean =>
  identity === did || identity === deviceParticipantIdentity(did, deviceId);

/** The participants that are devices of this person. */
export const participantsOfDid = <Participant extends { readonly identity: string }>(
  participants: Iterable<Participant>,
  did: Did,
): Participant[] =>
  [...participants].filter(({ identity }) => identity === did || didOfIdentity(identity) === did);
