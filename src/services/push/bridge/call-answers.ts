import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import {
  type AnnouncedCall,
  type ArrivedCall,
  isTrueOf,
} from '@/services/call/signals/announced-call';
import { callRefLink, sameCallRef } from '@/services/call/signals/call-ref-links';
import { type BannerPress, incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { holdWhile } from '@/services/push/hold-while';
import type { CallNeighbours } from './call-neighbours';

type Answer = BannerPress['kind'];

/**
 * How long the system is asked to keep the app running, so that the answer can reach the caller.
 */
const CARRY_OUT_MS = 20_000;
/**
 * If the user answers a call whose invite hasn't arrived yet, the answer expires after this time.
 */
const ANSWER_FRESH_MS = 60_000;

export type CallAnswers = ReturnType<typeof createCallAnswers>;

/**
 * Handles the buttons on a call's notification:
 *
 *     the call or meeting has arrived ────────────> answered at once
 *     its invite is still on its way ──> stored ──> answered as soon as it rings, within a minute
 *     it has arrived, but there is another call ──> ignored
 *
 * A call counts as arrived once its encrypted invite has proven that it is the one of which the
 * notification has told the user.
 */
export function createCallAnswers({
  calls,
  callers,
  invites,
  meetings,
  bannerCalls,
  foreground,
  presenter,
}: CallNeighbours) {
  const callHere = () => calls.currentCallState().meetingId;
  const inviteHere = () => meetings.meetingInviteForAction()?.invite.meetingId;

  /** The call or invite that is here, if it has this id. */
  function arrivedCall(meetingId: string): ArrivedCall | null {
    const caller = callers.incomingCallerIdentity(meetingId);
    const media =
      callHere() === meetingId
        ? calls.currentCallState().mediaType
        : meetings.meetingInviteForAction()?.invite.mediaType;
    if (!caller || !media) return null;
    return { meetingId, media, callerDid: caller.did, groupName: caller.groupName };
  }

  /** Accepts or declines the call or invite, unless it has ended in the meantime. */
  function carryOut(answer: Answer, meetingId: string): void {
    if (callHere() === meetingId) {
      const { accept, reject } = calls.callActions;
      if (answer === 'accept') accept(meetingId, 'banner');
      else reject(meetingId).catch(logFailure('[push/voip] 横幅拒接失败:'));
    } else if (inviteHere() === meetingId) {
      if (answer === 'accept') invites.markPendingInviteAutoJoin();
      else invites.clearPendingInvite();
    }
  }

  /**
   * Whether the notification `id` belongs to this call. If a push has shown it, `id` names the
   * message that the push announced, not the meeting.
   */
  function isFor(id: string, said: AnnouncedCall | null, meetingId: string): boolean {
    const call = arrivedCall(meetingId);
    if (!call || !said || !isTrueOf(said, call)) return false;
    if (sameCallRef(id, meetingId)) return true;
    // The push's own message hasn't arrived yet, but a call from the person that it names has.
    const isPush = said.callerDid !== undefined && incomingCallHints.presentedRefs().includes(id);
    return isPush && bannerCalls.mayBelongToCall(id, meetingId);
  }

  const dismiss = (id: string): Promise<void> =>
    presenter.dismiss(id).catch(logFailure('[push/voip] 撤来电横幅失败:'));

  return {
    /** `said` is what the notification told the user about the call. */
    async handleCallNotificationAction(
      answer: Answer,
      id: string,
      said: AnnouncedCall | null,
    ): Promise<void> {
      const here = callHere() || inviteHere();
      const isHere = here !== undefined && isFor(id, said, here);
      const ctx = { kind: answer, ref: callTag(id), cur: callTag(here) };
      await dismiss(id);
      if (isHere) {
        pushLog('call', 'info', `press ${answer}`, { ctx });
        await foreground.stopRing();
        const goesOn = answer === 'accept' && callHere() === here;
        carryOut(answer, here);
        // The lines below end the foreground service, which an accepted 1:1 call still needs, and
        // remove the hint that a push has already shown the call. Without the hint, the call would
        // be shown again while the app asks for the microphone.
        if (goesOn) return;
        incomingCallHints.withdrawMatching(here, sameCallRef);
        await foreground.end();
        return;
      }
      if (here && callRefLink(id)) {
        return pushLog('call', 'warn', 'press ignored: other call', { ctx });
      }
      incomingCallHints.recordAction(id, answer, said);
      pushLog('call', 'info', 'intent recorded', { ctx });
      if (!here) await foreground.stopRing();
    },

    /**
     * Resolves when the answer given on this notification has been carried out, or after a time
     * limit.
     */
    whenCarriedOut: (id: string): Promise<void> =>
      holdWhile(
        () => {
          const press = incomingCallHints.peekMatchingAction(id, sameCallRef);
          const { phase } = calls.currentCallState();
          return (press && !press.redeemed) || phase === 'ringing' || phase === 'ending';
        },
        CARRY_OUT_MS,
        [incomingCallHints.subscribe, calls.subscribeCallState],
      ),

    /**
     * Accepts or declines this call if the user has already done so on its notification, before it
     * rang. Returns false if they haven't, or if that was too long ago.
     */
    redeemAnswer(meetingId: string): boolean {
      const call = arrivedCall(meetingId);
      const press = call && incomingCallHints.redeemMatchingAction(call, sameCallRef);
      if (!press) return false;
      const { kind, ref, at } = press;
      const ageMs = serverTimeNow() - at;
      const isFresh = ageMs < ANSWER_FRESH_MS;
      const ctx = { kind, ref: callTag(ref), mid: callTag(meetingId), ageMs };
      if (isFresh) pushLog('call', 'info', 'intent redeemed', { ctx });
      else pushLog('call', 'warn', 'intent stale', { ctx });
      if (!isFresh) return false;
      carryOut(kind, meetingId);
      void dismiss(ref);
      return true;
    },
  };
}
