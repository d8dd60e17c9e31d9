import { usePathname } from 'expo-router';
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { useCallState } from '@/services/call/device-store/call-store';
import { RINGING_WAIT_MS } from '@/services/call/signals/pushed-invites';
import { isCallRoute } from '@/services/call/view/call-entry-rules';
import { shouldShowCallConnecting } from '@/services/call/view/call-overlay-rules';
import { isCallLive } from '@/services/call/view/call-texts';
import { isMeetingHidden, useConference } from '@/services/conference/conference-store';
import { usePendingInvite } from '@/services/conference/invites/pending-conference-invites';
import type { CallLayer } from './call-layer';
import { useCallNavigation } from './hooks/use-call-navigation';
import { useConnectingWindow } from './hooks/use-connecting-window';
import { useSystemCallUiState } from './hooks/use-system-call-ui-state';

/**
 * Watches calls, meetings and invitations while any screen is open. Opens their screen if they need
 * the user, and shows running ones in a small window while the user is on another screen.
 */
export function CallOverlay() {
  const pathname = usePathname();
  const { phase, accepting, isCaller } = useCallState();
  const conference = useConference();
  const isInvited = usePendingInvite() !== null;
  const { ownsIncoming: systemOwnsIncoming, answeredPending } = useSystemCallUiState();
  const appVisible = useSyncExternalStore(appState.subscribe, isAppVisible);
  const isOnCallRoute = isCallRoute(pathname);
  const { coldStart, elapsedMs } = useConnectingWindow(isOnCallRoute);
  useCallNavigation({ systemOwnsIncoming, appVisible });

  const isConnecting = shouldShowCallConnecting({
    ...{ pathname, phase, accepting, isCaller, systemOwnsIncoming, elapsedMs },
    systemAnswered: answeredPending,
    coldStartWindow: coldStart === true,
    maxWaitMs: RINGING_WAIT_MS,
  });
  const logConnecting = useEffectEvent(() => {
    const call = `phase=${phase} path=${pathname} accepting=${accepting ?? '-'}`;
    const system = `sysOwns=${systemOwnsIncoming} sysAnswered=${answeredPending}`;
    console.log(`[call-nav] 过渡页 ${call} ${system} cold=${coldStart} elapsed=${elapsedMs}ms`);
  });
  useEffect(() => {
    if (isConnecting) logConnecting();
  }, [isConnecting]);

  const isRunning = isConnecting || isInvited || isCallLive(phase) || isMeetingHidden(conference);
  const Layer = useCallLayer(isRunning);
  return Layer && isRunning && (isConnecting || !isOnCallRoute) ? (
    <Layer isConnecting={isConnecting} />
  ) : null;
}

const isAppVisible = (): boolean => appState.current === 'active';

const loadCallLayer = () => import('./call-layer');

/** Loads the call's windows only when they are needed, so that the app starts faster. */
function useCallLayer(isNeeded: boolean): typeof CallLayer | undefined {
  const [layer, setLayer] = useState<typeof CallLayer>();

  useEffect(() => {
    if (!isNeeded) return;
    loadCallLayer()
      .then((module) => setLayer(() => module.CallLayer))
      .catch(logFailure('[call] call screens not loaded:'));
  }, [isNeeded]);

  return layer;
}
