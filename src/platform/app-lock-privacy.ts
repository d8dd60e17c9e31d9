import {
  allowScreenCaptureAsync,
  disableAppSwitcherProtectionAsync,
  enableAppSwitcherProtectionAsync,
  preventScreenCaptureAsync,
} from 'expo-screen-capture';
import { Platform } from 'react-native';

/**
 * Hides the app's picture in the task switcher. Android then allows no screenshots either. Browsers
 * show their own.
 */
export async function configureLockPrivacy(isOn: boolean): Promise<void> {
  if (Platform.OS === 'ios') {
    await (isOn ? enableAppSwitcherProtectionAsync(1) : disableAppSwitcherProtectionAsync());
  } else {
    // The package tells Android only once, though the app may have another window since.
    await Promise.all([allowScreenCaptureAsync(), isOn && preventScreenCaptureAsync()]);
  }
}
