export const SDK_VERSION = '0.4.4';

export { BN254_FIELD_PRIME } from '@/platform/primitives/poseidon';

export const DID_METHOD = 'zq';
export const DID_ID_HEX_LENGTH = 32;
/** How many leading hexadecimal digits of the account seed are left out of the DID. */
export const DID_SEED_SKIP_HEX = 2;

export const DEFAULT_OPK_COUNT = 4;
/**
 * How many missing messages a peer may skip at once. Each one costs this device a calculation and a
 * stored key, so a peer must not choose the number freely.
 */
export const MAX_SKIP = 1000;
/**
 * How many messages may be missing before one that seems to be neither forged nor a repeat. If more
 * are missing, that one can't be decrypted. The limit is high, because others may have written for
 * weeks while this device was off, and stores delete old messages.
 */
export const LONG_SKIP = 10 * MAX_SKIP;

export const PAIR_OFFER_VERSION = '1';
export const WRAP_KEY_LENGTH = 32;
/** The largest file that can be encrypted in one piece. */
export const MEDIA_MAX_BYTES = 104_857_600;

export const MEETING_ID_LENGTH = 16;
export const MEETING_SECRET_LENGTH = 32;
export const SFRAME_KEY_LENGTH = 32;
