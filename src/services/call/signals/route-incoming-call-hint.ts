import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { type IncomingCallHint, incomingCallHints } from './incoming-call-hints';
import { type AccountFacts, mayPresentPush, pushDeliveryStance } from './push-delivery-stance';

interface CallPush
  extends Pick<IncomingCallHint, 'ref' | 'callerDid' | 'eventAt' | 'media' | 'source'> {
  targetDid: Did;
  receivedAt?: number;
  facts: AccountFacts;
}

interface RoutingPorts {
  registry?: Pick<typeof incomingCallHints, 'activateAccount' | 'offer' | 'withdraw'>;
  /** Removes the call from the system's call screen, which may already show it. */
  endNative(ref: string): void;
}

/**
 * Notes that a push has announced a call. If the push is for another user than the signed-in one,
 * forgets the call and removes it from the system's call screen.
 */
export function routeIncomingCallHint(
  { targetDid, facts, receivedAt = serverTimeNow(), ...push }: CallPush,
  { registry = incomingCallHints, endNative }: RoutingPorts,
): 'accepted' | 'foreign' {
  if (!mayPresentPush(pushDeliveryStance(facts, targetDid))) {
    registry.activateAccount(facts.activeDid);
    registry.withdraw(push.ref);
    endNative(push.ref);
    return 'foreign';
  }
  const accountDid = facts.activeDid || targetDid;
  registry.activateAccount(accountDid);
  registry.offer({ ...push, accountDid, receivedAt });
  return 'accepted';
}
