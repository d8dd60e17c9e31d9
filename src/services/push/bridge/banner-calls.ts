import { bodyOf } from '@/lib/did';
import { callRefLink } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { hasArrived } from '@/services/call/signals/pushed-invites';
import type * as IncomingCaller from '@/services/push/receive/incoming-caller';

export type BannerCalls = ReturnType<typeof createBannerCalls>;

/** Tells which call the banner of a push is for. */
export function createBannerCalls({
  incomingCallerIdentity,
}: Pick<typeof IncomingCaller, 'incomingCallerIdentity'>) {
  /**
   * Until the invite is here, only the caller's name tells: somebody else's call must neither be
   * answered by the banner nor end the wait for its own.
   */
  function mayAnnounce(ref: string, meetingId: string): boolean {
    const linked = callRefLink(ref);
    if (linked) return linked === meetingId;
    const pushed = incomingCallHints.snapshot().find((hint) => hint.ref === ref)?.callerDid;
    const caller = incomingCallerIdentity(meetingId)?.did;
    return !pushed || !caller || bodyOf(pushed) === bodyOf(caller);
  }

  return {
    mayAnnounce,

    /** Whether a push shows the call already and still waits for its invite. */
    isShownByPush: (meetingId: string): boolean =>
      incomingCallHints
        .presentedRefs()
        .some((ref) => !hasArrived(ref) && mayAnnounce(ref, meetingId)),
  };
}
