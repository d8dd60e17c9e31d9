import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { sameCallRef } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { subscribeAwaitingPushedInvite } from '@/services/call/signals/pushed-invites';
import { pushCallOver, pushRingHolderKeys } from '@/services/call/view/call-view-rules';
import { createInviteRing } from '@/services/conference/invites/invite-ring';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';
import { INVITE_FRESH_MS } from '@/services/conference/meeting-limits';
import {
  dismissIncomingCallBanner,
  pushBannerRefFor,
  settleEndedCallPushes,
} from '@/services/push/receive/call-push';
import type { CallAnswers } from './call-answers';
import type { CallNeighbours } from './call-neighbours';
import type { CallPushes } from './call-pushes';

const SLACK_MS = 100;

interface Ringing {
  meetingId: string;
  media: 'audio' | 'video';
  /** The invite to a group meeting. Null for a 1:1 call. */
  invite: PendingConferenceInvite | null;
}

/**
 * Shows a notification for a call or invite that rings while the app is in the background, unless a
 * push already shows one:
 *
 *     none ── a call rings in the background ──> shown ── answered, ended or app opened ──> none
 *
 * Also removes the notifications of pushes when their call has ended or is visible on screen.
 */
export function createCallBanners(
  neighbours: CallNeighbours,
  { redeemAnswer }: Pick<CallAnswers, 'redeemAnswer'>,
  { awaitedRefs }: Pick<CallPushes, 'awaitedRefs'>,
) {
  const { appState, calls, invites, meetings, foreground, presenter, choices } = neighbours;
  /**
   * The notification that should be visible now. Code that prepares one must check after every wait
   * that it is still this one.
   */
  let banner: (Ringing & { id: string; expiry?: ReturnType<typeof setTimeout> }) | null = null;

  const isInFront = (): boolean => appState.current === 'active';
  const quietly = (task: Promise<unknown>): void => void task.catch(() => {});
  const bannerIdFor = (meetingId: string): string => pushBannerRefFor(meetingId) ?? meetingId;

  function ringingNow(): Ringing | null {
    const { phase, meetingId, mediaType: media } = calls.currentCallState();
    if (phase === 'ringing' && meetingId) return { meetingId, media, invite: null };
    const invite = meetings.meetingRingingNow() ? meetings.meetingInviteForAction() : null;
    return invite && { meetingId: invite.invite.meetingId, media: invite.invite.mediaType, invite };
  }

  const inviteRing = createInviteRing({
    read: () => ({
      invite: meetings.meetingRingingNow() ? meetings.meetingInviteForAction() : null,
      foreground: isInFront(),
      preempted: calls.currentCallState().phase === 'ringing',
    }),
    ring: (meetingId) => calls.ringForIncomingPush(bannerIdFor(meetingId)),
    stopRing: foreground.stopRing,
    msUntilExpiry,
  });

  async function show(id: string, { meetingId, media, invite }: Ringing): Promise<void> {
    const isWanted = () => banner?.id === id;
    if (!(await choices.wants('call'))) {
      if (isWanted()) banner = null;
      return console.log('[push/voip] 「通话」通知已关 —— 不弹回退横幅');
    }
    const { incomingCallerIdentity, lookUpIdentity } = neighbours.callers;
    const known = incomingCallerIdentity(meetingId);
    const caller = known && !known.groupName ? await lookUpIdentity(known.did) : known;
    const label = await choices.labelFor({ kind: 'call', media }, caller);
    if (!isWanted()) return;
    const said = { media, callerDid: known?.did, groupName: known?.groupName };
    await presenter.presentCall(id, label, said).catch(logFailure('[push/voip] 回退横幅失败:'));
    if (!isWanted()) return presenter.dismiss(id);
    // A 1:1 call starts its ringtone by itself. For the invite to a group meeting, it starts here.
    if (!invite) return;
    await calls.ringForIncomingPush(id).catch(logFailure('[push/voip] 群会议起铃失败:'));
    if (!isWanted() && !ringingNow()) await foreground.stopRing();
  }

  function hide(): void {
    if (!banner) return;
    const { id, invite, expiry } = banner;
    banner = null;
    clearTimeout(expiry);
    quietly(presenter.dismiss(id));
    if (invite && !ringingNow()) quietly(foreground.stopRing());
  }

  /**
   * Shows or removes the notification, depending on what rings now. Decides without waiting, so
   * that the latest call of this function always wins.
   */
  function sync(): void {
    inviteRing.sync();
    const ringing = ringingNow();
    if (ringing && redeemAnswer(ringing.meetingId)) return;

    if (!ringing || isInFront()) {
      hide();
    } else {
      const { meetingId } = ringing;
      const id = bannerIdFor(meetingId);
      if (banner && banner.id !== id && banner.id !== meetingId) hide();
      const isAnswered = incomingCallHints.peekMatchingAction(id, sameCallRef) !== null;
      if (banner || isAnswered || neighbours.bannerCalls.isShownByPush(meetingId)) return;
      const { invite } = ringing;
      // Removes the notification once the invite has expired, even if no event reports that.
      const expiry = invite ? setTimeout(sync, msUntilExpiry(invite) + SLACK_MS) : undefined;
      banner = { ...ringing, id, expiry };
      show(id, ringing).catch(logFailure('[push/voip] 回退横幅失败:'));
      return;
    }

    const { phase, meetingId } = calls.currentCallState();
    const hasScreen =
      phase === 'connected' || phase === 'rekeying' ? meetingId : ringing?.meetingId;
    if (hasScreen) quietly(dismissIncomingCallBanner({ presenter }, hasScreen));
    quietly(clearEndedPushes());
  }

  function clearEndedPushes(): Promise<boolean> {
    const view = neighbours.callView();
    const isOver = pushCallOver(view);
    return settleEndedCallPushes(
      {
        presenter,
        stopRinging: async () => void (isOver && (await foreground.stopRing())),
        stopForeground: async () => void (isOver && !view.live && (await foreground.end())),
      },
      // The calls whose notifications stay: 1:1 calls that haven't ended, a group meeting that the
      // user hasn't joined yet, and calls whose push is still being handled.
      [...pushRingHolderKeys(view), ...awaitedRefs()],
    );
  }

  /** Removes all notifications of a meeting that must not ring any more. */
  function retire(meetingId: string): void {
    const refs = incomingCallHints.withdrawMatching(meetingId, sameCallRef);
    for (const id of new Set([meetingId, ...refs])) {
      presenter.dismiss(id).catch(logFailure('[push] terminal cleanup failed'));
    }
    sync();
  }

  return {
    /**
     * From now on, shows a notification for each call that rings in the background, unless its push
     * has already shown one.
     */
    bindCallBannerFallback(): void {
      calls.subscribeCallState(sync);
      invites.subscribePendingInvite(sync);
      subscribeAwaitingPushedInvite(sync);
      appState.subscribe(sync);
      callEventIngress.subscribeSuppressed(retire);
      sync();
    },
  };
}

const msUntilExpiry = ({ invite }: PendingConferenceInvite): number =>
  Math.max(0, invite.ts + INVITE_FRESH_MS - serverTimeNow());
