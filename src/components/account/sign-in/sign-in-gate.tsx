import { Redirect } from 'expo-router';
import { type ReactNode, useState } from 'react';
import { useRouteParams } from '@/hooks/use-route-params';
import { useAuth } from '@/state/chats';

/**
 * Wraps the screens that list the ways to sign in and to register. A signed-in user is sent home,
 * unless they want to add an identity.
 */
export function SignInGate({ children }: { children: ReactNode }) {
  const { add } = useRouteParams<'add'>();
  const { loggedIn } = useAuth();
  // Whether to send the user home. It is decided only once, because after a sign-in on this screen
  // the screen itself decides where to go.
  const [isDone] = useState(loggedIn && add !== '1');
  return isDone ? <Redirect href="/" /> : children;
}
