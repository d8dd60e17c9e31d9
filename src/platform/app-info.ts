import { nativeApplicationVersion, nativeBuildVersion } from 'expo-application';
import { Platform } from 'react-native';

interface AppInfo {
  /** Node answers "web". */
  readonly platform: 'android' | 'ios' | 'web';
  /** Such as "1.4.0". */
  readonly version: string | null;
  /** Of the installed app, such as "41". `null` in the browser. */
  readonly build: string | null;
}

export const appInfo: AppInfo = {
  platform: Platform.OS as AppInfo['platform'],
  version: nativeApplicationVersion,
  build: nativeBuildVersion,
};
