import type { appState } from '@/platform/app-state';
import type * as CallStore from '@/services/call/device-store/call-store';
import type { CallForeground } from '@/services/call/ringing/call-foreground';
import type { LocalCallView } from '@/services/call/view/local-call-view';
import type * as Invites from '@/services/conference/invites/pending-conference-invites';
import type { PushPresenter } from '@/services/push/notify/create-presenter';
import type * as IncomingCaller from '@/services/push/receive/incoming-caller';
import type * as MeetingStance from '@/services/push/receive/meeting-stance';
import type { BannerCalls } from './banner-calls';
import type { NotifyChoices } from './notify-choices';

/** The parts of the app that the notifications of calls use. */
export interface CallNeighbours {
  appState: typeof appState;
  calls: Pick<
    typeof CallStore,
    'currentCallState' | 'subscribeCallState' | 'ringForIncomingPush' | 'callActions'
  >;
  invites: Pick<
    typeof Invites,
    'subscribePendingInvite' | 'markPendingInviteAutoJoin' | 'clearPendingInvite'
  >;
  meetings: Pick<typeof MeetingStance, 'meetingInviteForAction' | 'meetingRingingNow'>;
  callers: Pick<typeof IncomingCaller, 'incomingCallerIdentity' | 'lookUpIdentity'>;
  foreground: Pick<CallForeground, 'begin' | 'end' | 'stopRing'>;
  bannerCalls: BannerCalls;
  choices: NotifyChoices;
  presenter: PushPresenter;
  callView(): LocalCallView;
}
