import { bodyOf } from '@/lib/did';
import { callRefLink } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { hasArrived } from '@/services/call/signals/pushed-invites';
import type * as IncomingCaller from '@/services/push/receive/incoming-caller';

export type BannerCalls = ReturnType<typeof createBannerCalls>;

/** Finds out which call a push's banner belongs to. */
export function createBannerCalls({
  incomingCallerIdentity,
}: Pick<typeof IncomingCaller, 'incomingCallerIdentity'>) {
  /**
   * Whether a push's notification may belong to this call. Until the push's invite has arrived,
   * only the callers are compared. If one of them isn't known, the answer is yes.
   */
  function mayBelongToCall(ref: string, meetingId: string): boolean {
    const linked = callRefLink(ref);
    if (linked) return linked === meetingId;
    const pushed = incomingCallHints.snapshot().find((hint) => hint.ref === ref)?.callerDid;
    const caller = incomingCallerIdentity(meetingId)?.did;
    return !pushed || !caller || bodyOf(pushed) === bodyOf(caller);
  }

  return {
    mayBelongToCall,

    /**
     * Whether a push seems to have announced this call, and its invite hasn't arrived yet or is
     * still being processed.
     */
    isShownByPush: (meetingId: string): boolean =>
      incomingCallHints
        .presentedRefs()
        .some((ref) => !hasArrived(ref) && mayBelongToCall(ref, meetingId)),
  };
}
