import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import { callRefLink, sameCallRef } from '@/services/call/signals/call-ref-links';
import { type BannerPress, incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { holdWhile } from '@/services/push/hold-while';
import type { CallNeighbours } from './call-neighbours';

type Answer = BannerPress['kind'];

/** For so long the system is asked to leave the process alone, until the caller knows. */
const CARRY_OUT_MS = 20_000;
/** How old an answer may be that was given before its call was here. */
const ANSWER_FRESH_MS = 60_000;

export type CallAnswers = ReturnType<typeof createCallAnswers>;

/**
 * What the user answers on the notification of a call:
 *
 *     its call or meeting is here ──────────────> carried out
 *     its invite is still on its way ──> noted ──> carried out as soon as it rings, within a minute
 *     another one is here ──────────────────────> nothing
 */
export function createCallAnswers({
  calls,
  invites,
  meetings,
  bannerCalls,
  foreground,
  presenter,
}: CallNeighbours) {
  const callHere = () => calls.currentCallState().meetingId;
  const inviteHere = () => meetings.meetingInviteForAction()?.invite.meetingId;

  /** Does nothing when the call or the invite has gone meanwhile. */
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

  /** Whether the notification, of a push or our own, is for that call. */
  const isFor = (id: string, meetingId: string): boolean =>
    sameCallRef(id, meetingId) ||
    (incomingCallHints.presentedRefs().includes(id) && bannerCalls.mayAnnounce(id, meetingId));

  const dismiss = (id: string): Promise<void> =>
    presenter.dismiss(id).catch(logFailure('[push/voip] 撤来电横幅失败:'));

  return {
    async handleCallNotificationAction(answer: Answer, id: string): Promise<void> {
      const here = callHere() || inviteHere();
      const ctx = { kind: answer, ref: callTag(id), cur: callTag(here) };
      await dismiss(id);
      if (here && isFor(id, here)) {
        pushLog('call', 'info', `press ${answer}`, { ctx });
        await foreground.stopRing();
        const goesOn = answer === 'accept' && callHere() === here;
        carryOut(answer, here);
        // It rings until the microphone is allowed: without its hint it would be shown anew. The call
        // keeps the service too, while a meeting has one of its own.
        if (goesOn) return;
        incomingCallHints.withdrawMatching(here, sameCallRef);
        await foreground.end();
        return;
      }
      if (here && callRefLink(id)) {
        return pushLog('call', 'warn', 'press ignored: other call', { ctx });
      }
      incomingCallHints.recordAction(id, answer);
      pushLog('call', 'info', 'intent recorded', { ctx });
      if (!here) await foreground.stopRing();
    },

    /** Resolves once nobody waits any more for what was answered on that notification. */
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

    /** Carries out what was answered before this call rang. Gives whether there was something. */
    redeemAnswer(meetingId: string): boolean {
      const press = incomingCallHints.redeemMatchingAction(meetingId, sameCallRef);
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
