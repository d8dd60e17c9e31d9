import { applicationId } from 'expo-application';
import { Platform } from 'react-native';
import { GOOGLE_AUTHORIZE_URL, GOOGLE_TOKEN_URL } from '@/core/build-config';
import { openAuthBrowser } from './auth-browser';
import { createGoogleSignIn } from './create-google-sign-in';

export type { GoogleAnswer } from './create-google-sign-in';

export const GoogleSignIn = createGoogleSignIn({
  // These are getters because tests change the settings after this module is loaded.
  get authorizeUrl() {
    return GOOGLE_AUTHORIZE_URL;
  },
  get tokenUrl() {
    return GOOGLE_TOKEN_URL;
  },
  redirectUri: `${applicationId}:/oauthredirect`,
  client: Platform.OS === 'ios' ? 'ios' : 'android',
  answer: 'code',
  openAuthBrowser,
});
