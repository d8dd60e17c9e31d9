import { GOOGLE_AUTHORIZE_URL, GOOGLE_TOKEN_URL } from '@/core/build-config';
import { openAuthBrowser } from './auth-browser';
import { createGoogleSignIn } from './create-google-sign-in';
import type * as Phones from './google-sign-in';

/** Node has no screens, so callers use `GoogleSignIn.start` instead of `useRequest`. */
export const GoogleSignIn: typeof Phones.GoogleSignIn = createGoogleSignIn({
  get authorizeUrl() {
    return GOOGLE_AUTHORIZE_URL;
  },
  get tokenUrl() {
    return GOOGLE_TOKEN_URL;
  },
  redirectUri: 'http://app.invalid/oauthredirect',
  client: 'web',
  answer: 'id_token',
  openAuthBrowser,
});
