import { nativeApplicationVersion, nativeBuildVersion } from 'expo-application';
import { Platform } from 'react-native';

interface AppInfo {
  /** Node answers "web". */
  readonly platform: 'android' | 'ios' | 'web';
  /** Of the installed app, such as "1.4.0" and "41". `null` in the browser. */
  readonly version: string | null;
  readonly build: string | null;
}

export const appInfo: AppInfo = {
  platform: Platform.OS as AppInfo['platform'],
  version: nativeApplicationVersion,
  build: nativeBuildVersion,
};
