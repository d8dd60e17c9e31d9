import {
  AuthenticationType,
  authenticateAsync,
  cancelAuthenticate,
  isEnrolledAsync,
  supportedAuthenticationTypesAsync,
} from 'expo-local-authentication';
import { Platform } from 'react-native';

export type BiometricKind = 'face' | 'fingerprint';

export interface LocalAuth {
  supportedKinds(): Promise<BiometricKind[]>;
  /** Whether the user has set up face or fingerprint. The phone's own passcode doesn't count. */
  isEnrolled(): Promise<boolean>;
  /**
   * Asks for face or fingerprint. The phone's passcode isn't accepted instead. Resolves to `null`
   * on success, otherwise to the reason, such as "user_cancel", "app_cancel", "system_cancel",
   * "lockout", "not_enrolled" or "not_available".
   */
  authenticate(prompt: string, cancelLabel: string): Promise<string | null>;
}

/** `null` in the browser. */
export const localAuth: LocalAuth | null = {
  async supportedKinds() {
    const types = await supportedAuthenticationTypesAsync();
    const kinds: BiometricKind[] = [];
    if (types.includes(AuthenticationType.FACIAL_RECOGNITION)) kinds.push('face');
    if (types.includes(AuthenticationType.FINGERPRINT)) kinds.push('fingerprint');
    return kinds;
  },

  isEnrolled: isEnrolledAsync,

  async authenticate(promptMessage, cancelLabel) {
    // A prompt that was requested while the app was in the background never appears, but blocks all
    // later ones until it is cancelled.
    if (Platform.OS === 'android') await cancelAuthenticate();
    const answer = await authenticateAsync({
      promptMessage,
      cancelLabel,
      disableDeviceFallback: true,
      fallbackLabel: '',
      requireConfirmation: true,
      biometricsSecurityLevel: 'weak',
    });
    return answer.success ? null : answer.error;
  },
};
