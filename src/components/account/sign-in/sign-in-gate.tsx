import { Redirect } from 'expo-router';
import { type ReactNode, useState } from 'react';
import { useRouteParams } from '@/hooks/use-route-params';
import { useAuth } from '@/state/chats';

/** Around a screen that signs in. Whoever already is goes home, unless they add an identity. */
export function SignInGate({ children }: { children: ReactNode }) {
  const { add } = useRouteParams<'add'>();
  const { loggedIn } = useAuth();
  // Not when it changes: signing in on this screen leads elsewhere.
  const [isDone] = useState(loggedIn && add !== '1');
  return isDone ? <Redirect href="/" /> : children;
}
