/** The index exports these functions one by one, and all together as `crypto`. */
export {
  generateAccountIk,
  generateSignerKey,
  signGrant,
  signPayload,
  verifyGrant,
  verifyPayloadSig,
  verifyProxySignature,
  wipeAccountIk,
} from './account-keys';
export {
  deriveContentKey,
  deriveHintKey,
  generateWrapKey,
  openBackup,
  openHint,
  sealBackup,
  sealHint,
} from './backup';
export {
  buildPreKeyBundle,
  generateDeviceKeys,
  signDeviceCert,
  verifyDeviceCert,
  verifyPreKeyBundle,
  verifySpkSig,
} from './device-keys';
export { didFromSeed, isValidDid } from './did-seed';
export { openEnvelope, sealEnvelope } from './envelope';
export {
  bytesToFieldBE,
  bytesToFieldLE,
  fieldToHex,
  hashBytesToFieldWithLen,
  mimcHash,
  poseidon,
} from './field-hash';
export {
  anonSign,
  anonVerify,
  deriveGroupPseudonym,
  deriveIdenticonSeed,
  generateGroupIdentity,
} from './group-identity';
export { openGroupKeyDist, sealGroupKeyDist } from './group-key-dist';
export {
  addGroupKey,
  emptyKeyRing,
  generateGroupKey,
  groupMessageAad,
  openGroupMessage,
  pruneGroupKeys,
  sealGroupMessage,
  selectGroupKey,
} from './group-keys';
export { generateEphemeralKey, generateRandomness, generateSalt } from './login-values';
export { openMedia, sealMedia } from './media';
export {
  decodeMeetingId,
  deriveSframeBaseKey,
  deriveSframeSender,
  deriveSframeSenderKey,
  encodeMeetingId,
  generateMeetingId,
  generateMeetingSecret,
  sframeKeyIndex,
} from './meeting-keys';
export { createPairOffer, openPairGrant, sealPairGrant, verifyPairOffer } from './pairing';
export { initRatchet, ratchetDecrypt, ratchetEncrypt } from './ratchet';
export { deriveRemarkKey, openRemark, sealRemark } from './remark';
export { openSealedBox, sealToBox } from './sealed-box';
export { shamirCombine, shamirSplit } from './shamir';
export {
  openThresholdShare,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from './threshold';
export {
  signThirdpartyTranslateRequest,
  signTranslateRequest,
  thirdpartyTranslateSignBytes,
  translateSignBytes,
} from './translate-sign';
export { x3dhInitiate, x3dhRespond } from './x3dh';
