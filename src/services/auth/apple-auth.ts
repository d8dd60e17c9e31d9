import { APPLE_WEB_LOGIN, APPLE_WEB_RETURN_URL } from '@/core/build-config';
import { openAuthBrowser } from '@/platform/sign-in/auth-browser';
import { withSystemUI } from '@/services/app-lock/system-ui';
import { createAppleAuth } from './create-apple-auth';
import { createAppleCredentialAdapter } from './credential-adapters';

export const { signInWithApple, parseCallbackParams } = createAppleAuth({
  // Tests change these settings with `configureBuild`, so getters read them anew.
  get webLogin() {
    return APPLE_WEB_LOGIN;
  },
  get returnUrl() {
    return APPLE_WEB_RETURN_URL;
  },
  openAuthBrowser,
});

export const connectApple = createAppleCredentialAdapter((nonce) =>
  withSystemUI(() => signInWithApple(nonce)),
);
