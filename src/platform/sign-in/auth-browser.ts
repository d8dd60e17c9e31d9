import { openAuthSessionAsync } from 'expo-web-browser';

export interface AuthBrowserAnswer {
  type: 'success' | 'cancel' | 'dismiss';
  /** With "success": the return address with what was added to it. */
  url?: string;
}

/**
 * Opens a page above the app, until it goes to an address that begins with `returnUrl`. Browsers
 * allow that only soon after a tap.
 */
export async function openAuthBrowser(url: string, returnUrl: string): Promise<AuthBrowserAnswer> {
  const answer = await openAuthSessionAsync(url, returnUrl);
  if (answer.type === 'success') return { type: 'success', url: answer.url };
  return { type: answer.type === 'dismiss' ? 'dismiss' : 'cancel' };
}

/**
 * Whether this window was only opened to sign in, and has now handed the answer to the app in the
 * other one. Then the app must not start here. Never on phones, where the system does it.
 */
export const completePendingSignIn = (): boolean => false;
