import { GOOGLE_AUTHORIZE_URL, GOOGLE_TOKEN_URL } from '@/core/build-config';
import { openAuthBrowser } from './auth-browser.web';
import { createGoogleSignIn } from './create-google-sign-in';
import type * as Phones from './google-sign-in';

export const GoogleSignIn: typeof Phones.GoogleSignIn = createGoogleSignIn({
  get authorizeUrl() {
    return GOOGLE_AUTHORIZE_URL;
  },
  get tokenUrl() {
    return GOOGLE_TOKEN_URL;
  },
  get redirectUri() {
    return `${location.origin}/oauthredirect`;
  },
  client: 'web',
  answer: 'id_token',
  openAuthBrowser,
});
