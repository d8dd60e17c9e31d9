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
  // Who knows the phone's code can add a finger of their own. That ends the token, and the app
  // stays closed to them.
  useSystemBiometrics: false,
  localAuth,
  secureStore,
});
