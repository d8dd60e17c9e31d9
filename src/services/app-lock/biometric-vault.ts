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
  // add. A protected token becomes unreadable when one is added, so the app stays locked for them.
  useSystemBiometrics: false,
  localAuth,
  secureStore,
});
