import { type ReactNode, useEffect, useLayoutEffect } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { useKeptPlaces } from '@/navigation/use-kept-places';
import { hideAlerts } from '@/platform/alert';
import { configureLockPrivacy } from '@/platform/app-lock-privacy';
import { appState } from '@/platform/app-state';
import {
  noteAppBackground,
  noteAppForeground,
  useAppLock,
  useAppLocked,
} from '@/services/app-lock/app-lock';
import { isLeavingForeground } from '@/services/app-lock/lock-policy';
import { authSnapshot, useAuth } from '@/state/chats';
import { LockScreen } from './lock-screen';

/**
 * Goes around all pages, calls and notices. While the app is locked, none of them is mounted:
 *
 *     start with a lock  ──────────────────────────┐
 *     back after longer than the user's delay  ────┴──> locked ── PIN, face or finger ──> open
 *
 * The navigator is outside the gate. Links and notifications still change the page while the app is
 * locked, but the page is only drawn after the user has unlocked.
 */
export function LockGate({ children }: { children: ReactNode }) {
  const isLocked = useAppLocked();
  const { enabled } = useAppLock();
  const { loggedIn } = useAuth();
  const isProtected = enabled && loggedIn;
  const isOpen = useKeptPlaces(!isLocked);

  useEffect(() => {
    configureLockPrivacy(isProtected).catch(
      logFailure('[app-lock] Configure preview protection failed'),
    );
  }, [isProtected]);

  // Alerts are drawn above the lock screen, so they have to be hidden while the app is locked.
  useLayoutEffect(() => {
    if (isLocked) return hideAlerts();
  }, [isLocked]);

  useEffect(watchDepartures, []);

  return isOpen ? children : <LockScreen />;
}

function watchDepartures(): () => void {
  let previous = appState.current;
  return appState.subscribe((state) => {
    if (isLeavingForeground(state)) noteAppBackground(serverTimeNow());
    else if (state === 'active' && previous !== 'active') {
      noteAppForeground(serverTimeNow(), authSnapshot().loggedIn);
    }
    previous = state;
  });
}
