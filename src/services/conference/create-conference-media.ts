import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { receivedDids } from '@/lib/received-values';
import type * as CallPermissions from '@/services/call-media/call-permissions';
import type { MediaConnState } from '@/services/call-media/connection-state';
import type { DeviceDoor } from '@/services/call-media/device-door';
import type { CameraFacing } from '@/services/call-media/facing-restart';
import type { liveKitClient, requestConferenceSpeaker } from '@/services/call-media/media-client';
import { CALL_HEARTBEAT_MS } from '@/services/call-media/network-health';
import { didOfIdentity } from '@/services/call-media/participant-identity';
import type { SfuConnection } from '@/services/sfu/sfu-connect';
import type * as SfuConnections from '@/services/sfu/sfu-connection';
import type * as AudioRoute from './audio-route';
import type * as ConferenceAuthority from './conference-authority';
import type * as ConferenceHost from './conference-host';
import { createConferenceParticipants } from './conference-participants';
import type * as ConferenceRuntimes from './conference-runtime';
import type * as ConferenceStore from './conference-store';
import { createConferenceSubscriptions } from './conference-subscriptions';
import type { ConferenceRuntime } from './create-conference-runtime';
import { MEETING_CAPACITY } from './meeting-limits';
import type { ConferenceView } from './video-subscription-plan';

/**
 * How soon after a member's return to the room the app checks whether their camera is on again.
 * Until then, screens may still show it as it was before.
 */
const CAMERA_BACK_MS = 3000;

export type ConferenceConnectResult = 'ok' | 'failed' | 'room-full';
/**
 * Whether the microphone or camera could be switched. `denied`: the app isn't allowed to use the
 * device.
 */
export type ConferenceDeviceResult = { ok: true } | { ok: false; denied: boolean };

export interface ConferenceMediaPorts {
  store: typeof ConferenceStore;
  authority: typeof ConferenceAuthority;
  host: Pick<typeof ConferenceHost, 'releaseConferenceHost' | 'buildConferenceHost'>;
  runtimes: Pick<typeof ConferenceRuntimes, 'conferenceRuntime'>;
  sfu: Pick<typeof SfuConnections, 'disconnectFromSfu' | 'disconnectFromSfuIfMeeting'>;
  audioRoute: Pick<
    typeof AudioRoute,
    'startConferenceAudioRoute' | 'stopConferenceAudioRoute' | 'selectConferenceAudioRoute'
  >;
  permissions: Pick<typeof CallPermissions, 'ensureMicrophone' | 'ensureCamera'>;
  media: typeof liveKitClient;
  door: Pick<DeviceDoor, 'userTurnsOn' | 'leave'>;
  requestConferenceSpeaker: typeof requestConferenceSpeaker;
  serverTimeNow(): number;
}

/**
 * Connects the sound and video of the meeting that screens show:
 *
 *   unbound ── connectConference ──► bound: the room's events go into the store, whose list of
 *      ▲                               │    members says whose sound and video to receive
 *      └──── release, disconnect ──────┘
 */
export function createConferenceMedia(ports: ConferenceMediaPorts) {
  const { store, authority, host, runtimes, sfu, audioRoute, permissions, media, door } = ports;
  const { serverTimeNow } = ports;
  const participants = createConferenceParticipants({ store, authority, serverTimeNow });
  const subscriptions = createConferenceSubscriptions({ store, media });
  let isBound = false;
  let stops: (() => void)[] = [];
  let connecting: Promise<unknown> = Promise.resolve();
  /**
   * Stands for the user's last switch of each device. Whoever turns the microphone off again while
   * the browser still asks for the permission isn't heard once they allow it.
   */
  const wishes = { audio: {}, video: {} };

  const isCurrent = (meetingId: string) => store.conferenceState().meetingId === meetingId;

  function unsubscribe(): void {
    audioRoute.stopConferenceAudioRoute();
    const ending = stops;
    stops = [];
    for (const stop of ending) {
      try {
        stop();
      } catch (error) {
        logFailure('[conference-media] 退订抛错(忽略):')(error);
      }
    }
  }

  /** Stops copying the state of the media room into the store, but doesn't leave the room. */
  function releaseConference(): void {
    unsubscribe();
    isBound = false;
    subscriptions.reset();
    participants.stopNotices();
    host.releaseConferenceHost();
  }

  async function disconnectConference(): Promise<void> {
    releaseConference();
    await sfu.disconnectFromSfu();
  }

  function runtimeOf(meetingId: string): ConferenceRuntime | null {
    const runtime = runtimes.conferenceRuntime();
    const isIts = runtime?.session.channel.getSnapshot()?.meetingId === meetingId;
    return isIts ? runtime : null;
  }

  /** Returns a listener that writes the state of the connection into the store. */
  function watchConnection(meetingId: string): (state: MediaConnState) => void {
    let before: MediaConnState = 'idle';
    return (state) => {
      const isDown = state === 'idle' || state === 'failed';
      store.setConferenceConn(isDown || media.isCutOff() ? 'reconnecting' : state);
      if (isDown && (before === 'connected' || before === 'reconnecting')) {
        const { startedAt } = store.conferenceState();
        console.warn('[conference-media] media unavailable; waiting for sidecar', {
          state,
          meeting: meetingId.slice(0, 8),
          isHost: store.isHostingConference(),
          elapsedMs: ports.serverTimeNow() - startedAt,
        });
      }
      before = state;
    };
  }

  /** Sets all members' keys even before they enter, so that their first frames can be decrypted. */
  function shareKeys({ session, distributor }: ConferenceRuntime): void {
    const members = session.channel.getSnapshot()?.mediaMembers ?? [];
    const present = [...members.map(({ device }) => device), ...media.participantsSnapshot()];
    distributor.setParticipants(receivedDids(present.map((person) => person?.did)));
  }

  /**
   * Calls `onBack` a few seconds after a member has reconnected. Their camera should be on again by
   * then.
   */
  function watchLinks(onBack: () => void): () => void {
    const interrupted = () =>
      store.conferenceState().members.flatMap(({ did, reconnecting }) => (reconnecting ? did : []));
    let before = interrupted();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = store.subscribeConference(() => {
      const now = interrupted();
      if (before.some((did) => !now.includes(did))) {
        clearTimeout(timer);
        timer = setTimeout(onBack, CAMERA_BACK_MS);
      }
      before = now;
    });
    return () => {
      stop();
      clearTimeout(timer);
    };
  }

  /**
   * Copies the media room's state into the store that the screens read, now and after each change.
   */
  function follow(meetingId: string, runtime: ConferenceRuntime): void {
    const { session } = runtime;
    const applyState = watchConnection(meetingId);
    const lookAtState = () => {
      if (isCurrent(meetingId)) applyState(media.connectionStateSnapshot());
    };
    // A timer checks whether sound and video still arrive, because no event reports it in time if
    // they don't.
    const timer = setInterval(lookAtState, CALL_HEARTBEAT_MS);
    /** Whether the room has somebody whom the meeting's channel hasn't named yet. */
    let isAnyUnnamed = false;
    const applyParticipants = () => {
      if (!isCurrent(meetingId)) return;
      isAnyUnnamed = participants.mergeParticipants(media.participantsSnapshot());
      shareKeys(runtime);
      subscriptions.updateVideo();
      subscriptions.updateAudio();
    };
    stops.push(
      () => clearInterval(timer),
      media.onConnectionState(applyState),
      media.onConnectionQuality(participants.applyQuality),
      session.channel.subscribe(({ state, joinAck }) => {
        // Updates the list of members after the meeting's channel was connected again, because
        // people may have entered the room meanwhile. Others may have entered it before the channel
        // named them.
        if (joinAck || (state && isAnyUnnamed)) applyParticipants();
        else if (state) shareKeys(runtime);
      }),
      session.channel.subscribeStatus(lookAtState),
      media.onParticipantChange(applyParticipants),
      // While a member reconnects, screens show their camera as it was before. Once they are back,
      // this updates it.
      watchLinks(applyParticipants),
      media.onActiveSpeakers((identities) => {
        store.setSpeaking(identities.map(didOfIdentity));
        subscriptions.updateVideo();
      }),
    );
    for (const event of media.connectionQualitySnapshot()) participants.applyQuality(event);
    applyState(media.connectionStateSnapshot());
    applyParticipants();
  }

  /**
   * The media server also takes the muted user's microphone and camera out of the room. But the
   * host may have chosen that server, and the screen already shows them as off.
   */
  function onMutedByHost(isMuted: boolean): void {
    participants.onMutedByHost(isMuted);
    if (!isMuted) return;
    for (const kind of ['audio', 'video'] as const) {
      media.unpublishLocal(kind).catch(logFailure('[conference-media] 被静音后关闭设备失败:'));
    }
  }

  async function connect(
    meetingId: string,
    resolveName: (did: Did) => string,
  ): Promise<ConferenceConnectResult> {
    participants.setNameResolver(resolveName);
    if (!isCurrent(meetingId)) return 'failed';
    const runtime = runtimeOf(meetingId);
    if (!runtime) {
      console.warn('[conference-media] central runtime unavailable');
      return 'failed';
    }
    unsubscribe();
    const { announce } = participants;
    // Listens to the meeting's channel before sound and video are connected, because the meeting
    // can end in the meantime.
    stops.push(
      authority.bindConferenceAuthority({
        session: runtime.session,
        resolveName,
        announce,
        onMutedByHost,
      }),
    );
    shareKeys(runtime);
    let connection: SfuConnection;
    try {
      connection = await runtime.session.runtime.connectMedia();
    } catch (error) {
      logFailure('[conference-media] 建连失败:')(error);
      return 'failed';
    }
    if (!isCurrent(meetingId)) {
      await sfu.disconnectFromSfuIfMeeting(meetingId);
      return 'failed';
    }
    const { numParticipants } = connection.token;
    if (numParticipants >= MEETING_CAPACITY) {
      const count = `${numParticipants}/${MEETING_CAPACITY}`;
      console.warn(`[conference-media] 会议人数已满(${count}),退出`);
      await disconnectConference();
      return 'room-full';
    }

    isBound = true;
    audioRoute.startConferenceAudioRoute(ports.requestConferenceSpeaker);
    follow(meetingId, runtime);
    host.buildConferenceHost(meetingId);
    return 'ok';
  }

  return {
    /**
     * Connects sound and video of the meeting that screens show. Call `buildConferenceRuntime`
     * before. Never rejects.
     */
    connectConference(
      meetingId: string,
      resolveName: (did: Did) => string = (did) => did,
    ): Promise<ConferenceConnectResult> {
      const connected = connect(meetingId, resolveName);
      connecting = connected;
      return connected;
    },

    /** Leaves the room of an ended meeting. Returns false if this device isn't in that room. */
    async disconnectEndedConference(meetingId: string): Promise<boolean> {
      releaseConference();
      door.leave(meetingId);
      return sfu.disconnectFromSfuIfMeeting(meetingId);
    },

    /** Turns this device's microphone or camera on or off. Only for the user's own act. */
    async setConferenceMedia(
      kind: 'audio' | 'video',
      on: boolean,
      facing?: CameraFacing,
    ): Promise<ConferenceDeviceResult> {
      const { meetingId } = store.conferenceState();
      const wish = {};
      wishes[kind] = wish;
      const ask = kind === 'audio' ? permissions.ensureMicrophone : permissions.ensureCamera;
      if (on && !(await ask())) {
        console.warn(`[conference-media] ${kind} 权限未授予,不推流`);
        return { ok: false, denied: true };
      }
      // This device may still be entering the room when the user turns on the microphone or camera,
      // so this waits until it has entered.
      await connecting;
      if (!meetingId || !isCurrent(meetingId)) {
        console.warn(`[conference-media] ${kind} 操作所属会议已结束或替换`);
        return { ok: false, denied: false };
      }
      if (on && wishes[kind] !== wish) return { ok: false, denied: false };
      // The host may have muted the user meanwhile, which the screen then shows.
      const isMutedByHost = store
        .conferenceState()
        .members.some(({ isSelf, mutedByHost }) => isSelf && mutedByHost);
      if (on && isMutedByHost) return { ok: false, denied: false };
      try {
        if (on) door.userTurnsOn(meetingId, kind);
        if (on) await media.publishLocal(kind, kind === 'video' ? facing : undefined);
        else await media.unpublishLocal(kind);
        if (on && kind === 'video' && facing) store.setConferenceCameraFacing(meetingId, facing);
        return { ok: true };
      } catch (error) {
        const text = `${on ? '开' : '关'}${kind} 失败:`;
        console.warn(`[conference-media] ${text}`, messageOf(error));
        return { ok: false, denied: false };
      }
    },

    setConferenceViewMode(mode: ConferenceView['mode'], stageDid: Did | null): void {
      if (subscriptions.setView({ mode, stageDid }) && isBound) subscriptions.updateVideo();
    },

    /** Applies the user's choice of members whom they don't want to hear. */
    applyConferenceLocalMute(): void {
      if (isBound) subscriptions.updateAudio();
    },

    /** Resolves to whether the sound has moved to the wanted output. */
    setConferenceSpeaker: async (on: boolean): Promise<boolean> =>
      isBound && audioRoute.selectConferenceAudioRoute(on),
  };
}
