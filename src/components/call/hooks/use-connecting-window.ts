import { useEffect, useState, useSyncExternalStore } from 'react';
import {
  type ConnectingWindow,
  newConnectingWindow,
  observeConnectingWindow,
} from '@/components/call/connecting-window';
import { serverTimeNow } from '@/core/server-clock';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import {
  awaitingPushedInvite,
  RINGING_WAIT_MS,
  subscribeAwaitingPushedInvite,
} from '@/services/call/signals/pushed-invites';

/**
 * Tells whether an incoming call has started the app. This is certain after `RINGING_WAIT_MS` at
 * the latest, because a call rings by then.
 */
export function useConnectingWindow(onCallRoute: boolean): ConnectingWindow {
  const pushPending = useSyncExternalStore(subscribeAwaitingPushedInvite, awaitingPushedInvite);
  const [window, setWindow] = useState(() => newConnectingWindow(serverTimeNow()));

  useEffect(() => {
    const look = () => {
      const firstPushAt = incomingCallHints.firstPresentedAt();
      const seen = { pushPending, firstPushAt, onCallRoute, graceMs: RINGING_WAIT_MS };
      setWindow((before) => observeConnectingWindow(before, seen, serverTimeNow()));
    };
    look();
    const timer = setTimeout(look, RINGING_WAIT_MS);
    return () => clearTimeout(timer);
  }, [pushPending, onCallRoute]);

  return window;
}
