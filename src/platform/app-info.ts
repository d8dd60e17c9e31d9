import { nativeApplicationVersion, nativeBuildVersion } from 'expo-application';
import { Platform } from 'react-native';

interface AppInfo {
  /** "web" stands for browsers and for Node, where tests run. */
  readonly platform: 'android' | 'ios' | 'web';
  /** Such as "1.4.0". */
  readonly version: string | null;
  /** The build number of the installed app, such as "41". `null` in the browser. */
  readonly build: string | null;
}

export const appInfo: AppInfo = {
  platform: Platform.OS as AppInfo['platform'],
  version: nativeApplicationVersion,
  build: nativeBuildVersion,
};
