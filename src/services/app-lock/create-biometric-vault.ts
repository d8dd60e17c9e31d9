import { logFailure, messageOf } from '@/lib/errors';
import type { LocalAuth } from '@/platform/local-auth';
import type { SecureStore } from '@/platform/storage/secure-store';

const TOKEN_KEY = 'applock.bio.token';
const TOKEN_SERVICE = 'applock.bio';

export interface BioKinds {
  face: boolean;
  finger: boolean;
}

export type BioAvailability = 'available' | 'unsupported' | 'unavailable';
export type BioResult = 'ok' | 'cancelled' | 'unsupported' | 'failed';

interface VaultPorts {
  pinLength: number;
  /**
   * Whether the system's check of the face or finger is enough to unlock the app. Otherwise the
   * phone must also release a stored token.
   */
  useSystemBiometrics: boolean;
  localAuth: LocalAuth | null;
  /** The phone's own secure store, because only that can protect entries with biometrics. */
  secureStore: SecureStore | null;
}

/**
 * Unlocks the app by face or fingerprint. Unless `useSystemBiometrics` is set, this takes a stored
 * token that the phone only releases after a successful check.
 */
export function createBiometricVault(ports: VaultPorts) {
  const { useSystemBiometrics, localAuth, secureStore } = ports;

  function canUseBiometrics(): boolean {
    try {
      return secureStore?.canUseBiometrics() ?? false;
    } catch {
      return false;
    }
  }

  async function supportedBioKinds(): Promise<BioKinds> {
    const kinds = (await localAuth?.supportedKinds().catch(() => [])) ?? [];
    return { face: kinds.includes('face'), finger: kinds.includes('fingerprint') };
  }

  async function enrolledBioKinds(): Promise<BioKinds> {
    const supported = await supportedBioKinds();
    const enrolled =
      (supported.face || supported.finger) &&
      (await localAuth
        ?.isEnrolled()
        .catch(logFailure('[app-lock] Biometric enrollment query failed:')));
    return enrolled ? supported : { face: false, finger: false };
  }

  async function preferredBioKind(): Promise<'face' | 'fingerprint'> {
    const { face, finger } = await enrolledBioKinds();
    return face && !finger ? 'face' : 'fingerprint';
  }

  async function biometricAvailability(): Promise<BioAvailability> {
    if (!localAuth) return 'unavailable';
    try {
      if ((await localAuth.supportedKinds()).length === 0) return 'unsupported';
      const usable = (await localAuth.isEnrolled()) && (useSystemBiometrics || canUseBiometrics());
      return usable ? 'available' : 'unavailable';
    } catch (error) {
      logFailure('[app-lock] Biometric availability query failed:')(error);
      return 'unavailable';
    }
  }

  async function authenticateBiometric(prompt: string, cancelLabel: string): Promise<BioResult> {
    if (!localAuth) return 'unsupported';
    try {
      const refusal = await localAuth.authenticate(prompt, cancelLabel);
      if (refusal === null) return 'ok';
      console.info('[app-lock] System biometric authentication declined:', refusal);
      return REFUSALS[refusal] ?? 'failed';
    } catch (error) {
      logFailure('[app-lock] System biometric authentication failed:')(error);
      return 'failed';
    }
  }

  async function armBiometric(token: string, biometricPrompt: string): Promise<BioResult> {
    if (!secureStore) return 'unsupported';
    try {
      await secureStore.setItem(TOKEN_KEY, token, { service: TOKEN_SERVICE, biometricPrompt });
      return 'ok';
    } catch (error) {
      logFailure('[app-lock] 写入受保护条目失败:')(error);
      return armingResult(messageOf(error));
    }
  }

  /**
   * Reads the token that unlocks the app, which needs a biometric check. Null if the token no
   * longer exists, for example because faces or fingerprints were changed. Undefined if the check
   * failed.
   */
  async function readBiometricToken(biometricPrompt: string): Promise<string | null | undefined> {
    const reading = secureStore?.getItem(TOKEN_KEY, { service: TOKEN_SERVICE, biometricPrompt });
    return reading?.catch(() => undefined);
  }

  async function disarmBiometric(): Promise<void> {
    // A failure to remove the token doesn't matter: its hash is deleted from the settings, so the
    // token is useless.
    await secureStore?.removeItem(TOKEN_KEY, { service: TOKEN_SERVICE }).catch(() => {});
  }

  return {
    BIO_TOKEN_BYTES: 4 * ports.pinLength,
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
  };
}

export type BiometricVault = ReturnType<typeof createBiometricVault>;

const REFUSALS: Partial<Record<string, BioResult>> = {
  user_cancel: 'cancelled',
  app_cancel: 'cancelled',
  system_cancel: 'cancelled',
  user_fallback: 'cancelled',
  not_enrolled: 'unsupported',
  not_available: 'unsupported',
};

/**
 * Tells from the error's text why unlocking with a face or fingerprint couldn't be turned on. The
 * phones' key stores give no error codes.
 */
function armingResult(message: string): BioResult {
  if (/cancel/i.test(message)) return 'cancelled';
  if (/not?.?enrolled|unsupported|not.?available|HW_UNAVAILABLE/i.test(message)) {
    return 'unsupported';
  }
  return 'failed';
}
