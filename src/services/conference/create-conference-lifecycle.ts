import { t } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import type * as CallStore from '@/services/call/device-store/call-store';
import type { CallPhase } from '@/services/call/manager/call-manager-types';
import type { CallForeground } from '@/services/call/ringing/call-foreground';
import type { sendMeetingAnswer } from '@/services/call/signals/meeting-answers';
import type * as CallPermissions from '@/services/call-media/call-permissions';
import type * as ConferenceControl from './conference-control';
import type * as ConferenceMedia from './conference-media';
import type * as ConferenceRuntimes from './conference-runtime';
import type * as ConferenceStore from './conference-store';
import type { ConferenceState } from './conference-store';
import type { UnfinishedMeeting } from './unfinished-meeting';

/** The phases of a 1:1 call in which the end of a meeting must not stop the foreground service. */
const TALKING: ReadonlySet<CallPhase> = new Set(['connected', 'rekeying']);
/** The phases in which a 1:1 call isn't answered yet. */
const RINGING: ReadonlySet<CallPhase> = new Set(['ringing', 'calling']);

export interface ConferenceLifecyclePorts {
  store: Pick<typeof ConferenceStore, 'conferenceState' | 'subscribeConference'>;
  control: Pick<typeof ConferenceControl, 'bindConference' | 'conferenceLeaveSettled'>;
  runtimes: Pick<typeof ConferenceRuntimes, 'conferenceRuntime' | 'detachConferenceRuntime'>;
  sendMeetingAnswer: typeof sendMeetingAnswer;
  unfinished: Pick<UnfinishedMeeting, 'note' | 'end'>;
  loadMedia(): Promise<Pick<typeof ConferenceMedia, 'disconnectEndedConference'>>;
  calls: Pick<typeof CallStore, 'callActions' | 'currentCallState' | 'subscribeCallState'>;
  permissions: Pick<typeof CallPermissions, 'micPermissionGranted' | 'cameraPermissionGranted'>;
  foreground: Pick<CallForeground, 'begin' | 'updateCamera' | 'end'>;
  showCallNotice(text: string): void;
}

/**
 * Reacts to changes in `conference-store`, even while no screen shows the meeting:
 *
 *   joined ───────────► a 1:1 call ends; the user's other devices are told
 *   media connected ──► the foreground service starts, so that the phone doesn't stop the app
 *   mic or camera on ─► the foreground service may now use it
 *   media gone ───────► the foreground service ends, unless a 1:1 call needs it
 *   meeting over ─────► the user is told the reason, if any; the host's device tells the group;
 *                       after the request to leave, the `ConferenceRuntime` is disposed
 */
export function createConferenceLifecycle(ports: ConferenceLifecyclePorts) {
  const { store, control, runtimes, calls, foreground } = ports;
  let stopFollowing: (() => void) | undefined;
  let isLive = false;

  async function beginForeground(state: ConferenceState): Promise<void> {
    const isVideo = state.mediaType === 'video';
    const title = t(isVideo ? '视频通话中' : '语音通话中');
    const micGranted = await ports.permissions.micPermissionGranted();
    // Android 14 stops an app whose foreground service declares that it uses the camera, if the
    // user hasn't permitted that.
    const withCamera = isVideo && (await ports.permissions.cameraPermissionGranted());
    // If the meeting has ended while the permissions were checked, the foreground service must not
    // start, because nothing would end it.
    if (isLive) await foreground.begin({ title, text: '', withCamera, micGranted });
    if (isLive) await foreground.updateCamera(isFilming(state), { title, text: '' });
  }

  async function endForeground(): Promise<void> {
    const phase = (): CallPhase => calls.currentCallState().phase;
    if (RINGING.has(phase())) {
      await new Promise<void>((resolve) => {
        const stop = calls.subscribeCallState(() => {
          if (RINGING.has(phase())) return;
          stop();
          resolve();
        });
      });
    }
    if (!isLive && !TALKING.has(phase())) await foreground.end();
  }

  async function releaseMedia(meetingId: string): Promise<void> {
    const { disconnectEndedConference } = await ports.loadMedia();
    // If another meeting has begun in the meantime, its sound and video must stay connected.
    if (store.conferenceState().meetingId) return;
    const dropped = await disconnectEndedConference(meetingId);
    const result = `media released, sfu dropped=${dropped} ${meetingId.slice(0, 8)}`;
    console.log(`[conference-lifecycle] ended while minimized -> ${result}`);
  }

  /**
   * Tells the user's other devices which media server the meeting is on. They then sign requests to
   * join it for that server only. Otherwise a stranger could invite them to the same meeting on
   * another server, get such a request there, and use it to pose as this user.
   */
  async function tellOwnDevices(state: ConferenceState): Promise<void> {
    const did = ownDevices(state)?.did;
    const apiUrl = runtimes.conferenceRuntime()?.admission()?.sfuApiUrl;
    if (did && apiUrl) await ports.sendMeetingAnswer(did, state.meetingId, apiUrl);
  }

  async function finish(meetingId: string): Promise<void> {
    control.bindConference(null);
    const left = control.conferenceLeaveSettled();
    const dispose = runtimes.detachConferenceRuntime(meetingId);
    await left;
    dispose();
    const meeting = meetingId.slice(0, 8);
    console.log(`[conference-lifecycle] meeting runtime torn down meeting=${meeting}`);
  }

  function follow(before: ConferenceState, state: ConferenceState): void {
    const wasLive = isLive;
    isLive =
      state.meetingId !== '' && (state.conn === 'connected' || state.conn === 'reconnecting');
    if (isLive ? !wasLive || hasTurnedOn(before, state) : wasLive) {
      const change = isLive ? beginForeground(state) : endForeground();
      change.catch(logFailure('[conference-lifecycle] foreground service failed:'));
    }
    if (isJoined(state)) {
      ports.unfinished.note(state);
      // Ends a 1:1 call that has begun while the user was joining the meeting.
      if (!isJoined(before)) {
        void calls.callActions.makeWayForMeeting();
        const text = '[conference-lifecycle] own devices not told of the meeting:';
        tellOwnDevices(state).catch(logFailure(text));
      }
    }
    if (!before.meetingId || state.meetingId) return;
    if (!before.seededFromInvite) {
      const text = '[conference-lifecycle] end of the meeting not told:';
      ports.unfinished.end(before).catch(logFailure(text));
    }
    if (state.endedReason) ports.showCallNotice(state.endedReason);
    // If the meeting's screen is open, it releases the media itself.
    if (before.minimized) {
      const text = 'media disconnect after minimized end failed';
      releaseMedia(before.meetingId).catch(logFailure(`[conference-lifecycle] ${text}:`));
    }
    finish(before.meetingId).catch(logFailure('[conference-lifecycle] end failed:'));
  }

  return {
    /** Starts reacting to changes of the meeting. Further calls do nothing. */
    installConferenceLifecycle(): void {
      if (stopFollowing) return;
      let before = store.conferenceState();
      stopFollowing = store.subscribeConference(() => {
        const last = before;
        before = store.conferenceState();
        follow(last, before);
      });
    },
  };
}

const ownDevices = ({ members }: ConferenceState) => members.find(({ isSelf }) => isSelf);

const isFilming = (state: ConferenceState): boolean => ownDevices(state)?.videoOn ?? false;

/** Whether this user has just turned on the microphone or camera. */
function hasTurnedOn(before: ConferenceState, state: ConferenceState): boolean {
  const [was, is] = [ownDevices(before), ownDevices(state)];
  return (is?.micOn && !was?.micOn) || (is?.videoOn && !was?.videoOn) || false;
}

const isJoined = ({ meetingId, seededFromInvite }: ConferenceState): boolean =>
  meetingId !== '' && !seededFromInvite;
