import { router, usePathname } from 'expo-router';
import { useEffect, useEffectEvent, useRef } from 'react';
import {
  conferenceInviteNavStep,
  conferenceReturnTarget,
} from '@/components/call/conference/conference-navigation';
import { serverTimeNow } from '@/core/server-clock';
import { useCallState } from '@/services/call/device-store/call-store';
import { readViewSources } from '@/services/call/signals/local-call-view-sources';
import {
  type CallEntryMemo,
  callEntryStep,
  mountNavStep,
} from '@/services/call/view/call-entry-rules';
import { deriveLocalCallView } from '@/services/call/view/local-call-view';
import { useConference } from '@/services/conference/conference-store';
import {
  freshPendingInvite,
  pendingInvite,
  usePendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';

interface Surroundings {
  /** Whether the phone's own call screen shows incoming calls. */
  systemOwnsIncoming: boolean;
  appVisible: boolean;
}

export const openCall = (meetingId: string): void =>
  router.push({ pathname: '/call/[meetingId]', params: { meetingId } });

/**
 * Returns a function that opens the screen of the current invite to a group meeting, if there is
 * one.
 */
export function useOpenInvite(): () => void {
  const pathname = usePathname();
  return () => {
    const pending = pendingInvite();
    if (!pending) return;
    router.push({
      pathname: '/call/conference',
      params: {
        meetingId: pending.invite.meetingId,
        returnTo: conferenceReturnTarget(pathname),
      },
    });
  };
}

/** Opens the screen of a new call by itself, and that of an invitation to a meeting. */
export function useCallNavigation({ systemOwnsIncoming, appVisible }: Surroundings): void {
  const pathname = usePathname();
  const { phase, meetingId } = useCallState();
  const entry = useRef<CallEntryMemo>({ prevPhase: phase });
  const mountedAt = useRef(0);
  const hasOpened = useRef(false);

  // Opens the call screen when the user calls, is called, or answers on the phone's own call
  // screen.
  useEffect(() => {
    const now = { phase, meetingId, pathname, systemOwnsIncoming, appVisible };
    const { push, memo } = callEntryStep(entry.current, now);
    logStep(`规则一(跃迁) prev=${entry.current.prevPhase}`, now, push ? '推' : '不推');
    entry.current = memo;
    if (!push) return;
    hasOpened.current = true;
    openCall(meetingId);
  }, [phase, meetingId, pathname, systemOwnsIncoming, appVisible]);

  // Opens the screen of a call that began before the app was drawn.
  useEffect(() => {
    if (hasOpened.current) return;
    if (mountedAt.current === 0) mountedAt.current = serverTimeNow();
    const now = { phase, meetingId, pathname, systemOwnsIncoming, appVisible };
    const step = mountNavStep({ ...now, elapsedMs: serverTimeNow() - mountedAt.current });
    logStep('规则二(挂载补偿)', now, step);
    if (step === 'done') hasOpened.current = true;
    if (step === 'push') openCall(meetingId);
  }, [phase, meetingId, pathname, systemOwnsIncoming, appVisible]);

  useInviteNavigation(pathname, systemOwnsIncoming);
}

function useInviteNavigation(pathname: string, systemOwnsIncoming: boolean): void {
  const { phase, meetingId } = useCallState();
  const { meetingId: conferenceId, conn } = useConference();
  const pending = usePendingInvite();
  const openInvite = useOpenInvite();
  const last = useRef<PendingConferenceInvite | null>(null);

  const look = useEffectEvent(() => {
    const { open, prev } = conferenceInviteNavStep({
      ...{ prev: last.current, invite: pending, pathname, systemOwnsIncoming },
      fresh: freshPendingInvite() !== null,
      view: deriveLocalCallView(readViewSources(), serverTimeNow()),
    });
    last.current = prev;
    if (open) openInvite();
  });
  // After every change of a call or meeting, checks whether the screen of a waiting invitation may
  // open. It doesn't open during another call.
  useEffect(() => {
    look();
  }, [pending, pathname, systemOwnsIncoming, phase, meetingId, conferenceId, conn]);
}

function logStep(
  rule: string,
  { phase, pathname, appVisible, meetingId }: Record<string, unknown>,
  step: string,
): void {
  if (phase === 'idle') return;
  const call = `phase=${phase} path=${pathname} visible=${appVisible}`;
  console.log(`[call-nav] ${rule} ${call} mid=${String(meetingId).slice(0, 8)} → ${step}`);
}
