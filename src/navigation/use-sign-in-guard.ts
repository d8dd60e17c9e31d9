import { usePathname } from 'expo-router';
import { useEffect } from 'react';
import { authSnapshot } from '@/state/chats';
import { goWelcome } from './go-root';

/** The first parts of the addresses that make sense without an identity. */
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

/** Links and the browser's history lead to any screen, also when nobody is signed in. */
export function useSignInGuard(isReady: boolean): void {
  const path = usePathname();
  // Not when signing out: who does that also says where to go.
  useEffect(() => {
    const [, screen = ''] = path.split('/');
    if (isReady && !authSnapshot().loggedIn && !OPEN_TO_ALL.has(screen)) goWelcome();
  }, [isReady, path]);
}
