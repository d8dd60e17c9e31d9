import * as operations from './operations';

export type { Grant } from './account-keys';
export type { SealedBackup } from './backup';
export * from './constants';
export type { DeviceCert, DeviceKeys, PreKeyBundle } from './device-keys';
export type { SealedEnvelope } from './envelope';
export { CryptoError } from './errors';
export type { GroupIdentity } from './group-identity';
export type { GroupKeyRing } from './group-keys';
export type { MediaRef } from './media';
export type { SframeSenderKey } from './meeting-keys';
export * from './operations';
export type { PairGrant, PairOffer, SealedPairGrant } from './pairing';
export type { KeyPair } from './primitives';
export type { RatchetHeader, RatchetSession } from './ratchet';
export type { ShamirShare } from './shamir';
export type { X3dhInitMessage } from './x3dh';

type CryptoSdk = typeof operations;

export const createCryptoSdk = (): CryptoSdk => operations;

export const crypto = createCryptoSdk();

export const CRYPTO_IS_MOCK = false;
