import { openAuthSessionAsync } from 'expo-web-browser';

export interface AuthBrowserAnswer {
  type: 'success' | 'cancel' | 'dismiss';
  /**
   * Present on "success": the return address with the parameters that the sign-in page has added.
   */
  url?: string;
}

/**
 * Opens a page above the app until it is redirected to an address that begins with `returnUrl`.
 * Browsers allow this only shortly after a click.
 */
export async function openAuthBrowser(url: string, returnUrl: string): Promise<AuthBrowserAnswer> {
  const answer = await openAuthSessionAsync(url, returnUrl);
  if (answer.type === 'success') return { type: 'success', url: answer.url };
  return { type: answer.type === 'dismiss' ? 'dismiss' : 'cancel' };
}

/**
 * Whether this window was opened only to sign in, and has now sent the result to the app's main
 * window. Then the app must not start here. Always `false` on phones, where the system returns the
 * result.
 */
export const completePendingSignIn = (): boolean => false;
