import {
  allowScreenCaptureAsync,
  disableAppSwitcherProtectionAsync,
  enableAppSwitcherProtectionAsync,
  preventScreenCaptureAsync,
} from 'expo-screen-capture';
import { Platform } from 'react-native';

/**
 * Hides the app's picture in the task switcher. On Android this also forbids screenshots. In
 * browsers it does nothing.
 */
export async function configureLockPrivacy(isOn: boolean): Promise<void> {
  if (Platform.OS === 'ios') {
    await (isOn ? enableAppSwitcherProtectionAsync(1) : disableAppSwitcherProtectionAsync());
  } else {
    // The package sets Android's flag against screenshots only once, although the app may have got
    // a new window since. Allowing screenshots first makes the package set the flag again.
    await Promise.all([allowScreenCaptureAsync(), isOn && preventScreenCaptureAsync()]);
  }
}
