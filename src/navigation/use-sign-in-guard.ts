import { usePathname } from 'expo-router';
import { useEffect } from 'react';
import { authSnapshot } from '@/state/chats';
import { goWelcome } from './go-root';

/** The first parts of the addresses that work without an identity. */
const OPEN_TO_ALL: ReadonlySet<string> = new Set([
  'account-status',
  'coming-soon',
  'legal',
  'login',
  'login-wallet',
  'login-walletconnect',
  'oauthredirect',
  'prove-debug',
  'push-diagnostics',
  'register',
  'register-fail',
  'register-wallet',
  'scan',
  'sync',
  'waku-check',
  'welcome',
  'zklogin',
]);

/**
 * Leads to the welcome page if nobody is signed in. Links and the browser's history can open any
 * screen.
 */
export function useSignInGuard(isReady: boolean): void {
  const path = usePathname();
  // `loggedIn` isn't a dependency: after signing out, the code that did it chooses the next screen.
  useEffect(() => {
    const [, screen = ''] = path.split('/');
    if (isReady && !authSnapshot().loggedIn && !OPEN_TO_ALL.has(screen)) goWelcome();
  }, [isReady, path]);
}
