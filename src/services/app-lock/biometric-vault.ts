import { localAuth } from '@/platform/local-auth';
import { secureStore } from '@/platform/storage/secure-store';
import { createBiometricVault } from './create-biometric-vault';
import { PIN_LENGTH } from './lock-policy';

export const {
  BIO_TOKEN_BYTES,
  useSystemBiometrics,
  canUseBiometrics,
  supportedBioKinds,
  enrolledBioKinds,
  preferredBioKind,
  biometricAvailability,
  authenticateBiometric,
  armBiometric,
  readBiometricToken,
  disarmBiometric,
} = createBiometricVault({
  pinLength: PIN_LENGTH,
  // The system's own check would accept new fingerprints, which anyone with the phone's code can
  // add. So a stored token is used: phones make it unreadable when a fingerprint is added, and the
  // app stays locked.
  useSystemBiometrics: false,
  localAuth,
  secureStore,
});
