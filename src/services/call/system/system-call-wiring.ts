import { t } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { resolveSystemCallUi } from '@/platform/calls/system-call-ui';
import { bindCallKitAudioGate } from '@/services/call/device-store/call-audio-gate';
import {
  callActions,
  currentCallState,
  currentDeviceState,
  peekLastCallResult,
  ringForIncomingPush,
} from '@/services/call/device-store/call-store';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { sameCallRef, snapshotCallRefLinks } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import {
  readViewSources,
  subscribeViewSources,
} from '@/services/call/signals/local-call-view-sources';
import { conferenceActions } from '@/services/conference/conference-actions';
import { conferenceLeaveSettled } from '@/services/conference/conference-control';
import { conferenceState } from '@/services/conference/conference-store';
import {
  clearPendingInvite,
  conferenceAnsweredElsewhere,
  markPendingInviteAutoJoin,
} from '@/services/conference/invites/pending-conference-invites';
import { createIncomingOwnership, type IncomingOwnershipPorts } from './incoming-ownership';
import { bindSystemCallReconciler } from './system-call-reconciler';

/** What the push module passes to `wireSystemCallUi`. */
interface PushNeighbour
  extends Pick<IncomingOwnershipPorts, 'currentIdentity' | 'wantsCalls' | 'registeredWithVoip'> {
  /**
   * Accepts or rejects a call whose invite hasn't arrived yet, as the buttons on the call's
   * notification do.
   */
  bannerAction(action: 'accept' | 'reject', id: string): Promise<unknown>;
  /** The listener is called when `wantsCalls` or `registeredWithVoip` may have a new result. */
  subscribe(listener: () => void): () => void;
  /** The caller's name for notifications. Empty if unknown. */
  callerName(meetingId: string): string;
}

/** The phases of a 1:1 call in which `micOn` doesn't return null. */
const WITH_MICROPHONE: readonly string[] = ['connecting', 'connected', 'rekeying'];

/** Connects the system's call screen, if there is one, with the app's calls. */
export function wireSystemCallUi(push: PushNeighbour, native = resolveSystemCallUi()): void {
  if (!native) return;
  const appActive = () => appState.current === 'active';
  const { currentIdentity, wantsCalls, registeredWithVoip } = push;
  const { ownsIncoming, recomputeOwns } = createIncomingOwnership({
    ...{ native, currentIdentity, readViewSources, appActive, wantsCalls, registeredWithVoip },
  });

  function subscribe(listener: () => void): () => void {
    const refresh = () => void recomputeOwns().then(listener);
    refresh();
    const stops = [
      subscribeViewSources(listener),
      incomingCallHints.subscribe(listener),
      callEventIngress.subscribeHandover(listener),
      callEventIngress.subscribeSuppressed(listener),
      appState.subscribe(listener),
      push.subscribe(refresh),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  const runner = bindSystemCallReconciler({
    ...{ native, centralized: true, appActive, subscribe },
    sources: readViewSources,
    hints: incomingCallHints.snapshot,
    callRefLinks: snapshotCallRefLinks,
    owns: ownsIncoming,
    held: callEventIngress.holds,
    terminated: callEventIngress.hasTerminated,
    conferenceAnsweredElsewhere: (key) =>
      conferenceAnsweredElsewhere()?.pending.invite.meetingId === key,
    rejectedByUser: (key) =>
      incomingCallHints.peekMatchingAction(key, sameCallRef)?.kind === 'reject',
    lastResult: peekLastCallResult,
    nameFor({ key, dir, isVideo }) {
      if (dir === 'in') return push.callerName(key);
      return t(isVideo ? '视频通话中' : '语音通话中');
    },
    readyForCall: async () =>
      (await import('@/services/relay/relay-service')).relayService.whenSettled(),
    onAppRinging: (key) =>
      void ringForIncomingPush(key).catch(logFailure('[callkit] app ring handoff failed:')),
    bannerAction: push.bannerAction,

    accept: (key) => callActions.accept(key, 'banner'),
    // A second 1:1 call can't be answered, because its caller gets a busy signal at once.
    acceptSecond() {},
    rejectSecond() {},
    reject: callActions.reject,
    hangup: callActions.hangup,
    markAutoJoin: markPendingInviteAutoJoin,
    clearInvite: clearPendingInvite,
    leaveConference: () =>
      Promise.all([conferenceActions.leave('system-call-ui'), conferenceLeaveSettled()]),

    micOn: () =>
      WITH_MICROPHONE.includes(currentCallState().phase) ? currentDeviceState().micOn : null,
    setMic: callActions.setMic,
    conferenceMic() {
      const { meetingId, members } = conferenceState();
      const self = meetingId && members.find(({ isSelf }) => isSelf);
      return self ? { on: self.micOn, mutedByHost: self.mutedByHost } : null;
    },
    setConferenceMic: async (on) =>
      (
        await (
          await import('@/services/conference/conference-media')
        ).setConferenceMedia('audio', on)
      ).ok,
  });
  if (runner) bindCallKitAudioGate(runner);
}
