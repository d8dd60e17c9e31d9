import { callEventIngress } from './call-event-ingress';
import { callRefLink, subscribeCallRefLinks } from './call-ref-links';
import { incomingCallHints } from './incoming-call-hints';

/** How long a call may take to ring after its push. */
export const RINGING_WAIT_MS = 12_000;

export const hasArrived = (ref: string): boolean =>
  callRefLink(ref) !== null && !callEventIngress.holds(ref);

/** Whether a banner shows a call whose invite isn't here yet. */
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
