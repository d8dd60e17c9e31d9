import { callEventIngress } from './call-event-ingress';
import { callRefLink, subscribeCallRefLinks } from './call-ref-links';
import { incomingCallHints } from './incoming-call-hints';

/** How long a call that a push has announced may take until it rings. */
export const RINGING_WAIT_MS = 12_000;

export const hasArrived = (ref: string): boolean =>
  callRefLink(ref) !== null && !callEventIngress.holds(ref);

/** Whether a notification shows a call whose invite hasn't arrived yet. */
export const awaitingPushedInvite = (): boolean =>
  incomingCallHints.presentedRefs().some((ref) => !hasArrived(ref));

export function subscribeAwaitingPushedInvite(listener: () => void): () => void {
  const stops = [
    incomingCallHints.subscribe(listener),
    subscribeCallRefLinks(listener),
    callEventIngress.subscribeHandover(listener),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
