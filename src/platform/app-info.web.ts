import Constants from 'expo-constants';
import type * as Phones from './app-info';

/** The page has the version of the app that it was built from, but no build number. */
export const appInfo: typeof Phones.appInfo = {
  platform: 'web',
  version: Constants.expoConfig?.version ?? null,
  build: null,
};
