import Constants from 'expo-constants';
import type * as Phones from './app-info';

/** A page has the version of the app that it was built from, but no number as an installed one has. */
export const appInfo: typeof Phones.appInfo = {
  platform: 'web',
  version: Constants.expoConfig?.version ?? null,
  build: null,
};
