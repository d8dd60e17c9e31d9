import { callEventIngress } from './call-event-ingress';
import { callRefLink, subscribeCallRefLinks } from './call-ref-links';
import { incomingCallHints } from './incoming-call-hints';

/** How long a call that a push has announced may take to ring after its invite was fetched. */
export const RINGING_WAIT_MS = 12_000;

export const hasArrived = (ref: string): boolean =>
  callRefLink(ref) !== null && !callEventIngress.holds(ref);

/** Whether the app waits for the invite of a call that a push has announced. */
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
