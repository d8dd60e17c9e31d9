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
  /** What the hardware offers. */
  supportedKinds(): Promise<BiometricKind[]>;
  /** Whether the user has set up a face or a finger. The phone's own code doesn't count. */
  isEnrolled(): Promise<boolean>;
  /**
   * Asks for face or finger, with a confirmation and without the phone's code as a way out.
   * Gives `null` on success, else what went wrong, such as "user_cancel", "app_cancel",
   * "system_cancel", "user_fallback", "not_enrolled" or "not_available".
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
    // After a prompt that came too late to be shown, Android takes it for open and refuses all others.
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
