import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { onPageEnd } from '@/platform/page-end';
import { type CallGatePorts, mayRing } from '@/services/call/call-gate';
import type { CallManagerPorts } from '@/services/call/call-manager';
import type { DeviceControllerPorts } from '@/services/call/device-controller';
import type { CallRuntimeHost } from '@/services/call/device-store/call-store-types';
import { createMeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { takeServerCheck } from '@/services/call/signals/server-checks';
import type { WriteCallRecord } from '@/services/call-media/call-record-writer';
import { liveKitClient as media } from '@/services/call-media/media-client';
import { ONE_TO_ONE_CLIENT_VERSION } from '@/services/call-media/participant-identity';
import { createPeerLinkWatch, type PeerLinkWatch } from '@/services/call-media/peer-link-watch';
import {
  createPeerPresenceWatch,
  type PeerPresenceWatch,
} from '@/services/call-media/peer-presence-watch';
import { conferenceState } from '@/services/conference/conference-store';
import { pendingInvite } from '@/services/conference/invites/pending-conference-invites';
import { type DeviceSession, loadDeviceSession } from '@/services/e2ee/device-session';
import { createMeetingChannel } from '@/services/meeting/meeting-channel';
import { meetingIdentityOf } from '@/services/meeting/meeting-join';
import { createMeetingRuntime } from '@/services/meeting/meeting-runtime';
import { createOneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { defaultDecryptorDeps } from '@/services/relay/decryptor-deps';
import { relayService as relay } from '@/services/relay/relay-service';
import * as sfu from '@/services/sfu/sfu-connection';
import { SignalType } from '@/services/wire/gen/signal-v1-meeting';
import { kvGet, kvSet, secureGet, secureRemove, secureSet } from '@/state/persist';
import { startCallHealthFeed } from './call-health-feed';
import { createCallRecoveryRuntime } from './call-recovery-runtime';
import { createCallMediaPort, createDeviceDeps } from './call-runtime-media';
import { createRingingInvite } from './ringing-invite';

interface CallRuntimePorts extends CallGatePorts {
  writeCallRecord: WriteCallRecord;
}

/** What the call store needs to run the calls of one user. */
export interface CallRuntime {
  managerDeps: Omit<CallManagerPorts, 'startDevices'>;
  deviceDeps: DeviceControllerPorts;
  peerWatch: PeerPresenceWatch;
  peerLinkWatch: PeerLinkWatch;
}

/**
 * Creates what the calls of the signed-in user need. The media server runs each call as a meeting:
 *
 *   relay ─ signals ─→ manager ─→ meeting ─→ media
 *   relay ─ "the call has ended" ─→ call recovery, which checks and stores it ─→ manager
 *   room and meeting ─ network, who is there ─→ call store
 *
 * The manager belongs to the call store. Only one runtime exists at a time. The old one is torn
 * down before the next one is built.
 */
export function createCallRuntimes(ports: CallRuntimePorts) {
  const { contacts, privacyPrefs, writeCallRecord } = ports;
  let cleanups: (() => void)[] = [];
  let device: Pick<DeviceSession, 'did' | 'deviceId'> | undefined;

  function watchPeer(host: CallRuntimeHost) {
    // `peerWatch` and `peerLinkWatch` only report whether the peer is there. The meeting decides
    // when the call ends.
    const peerWatch = createPeerPresenceWatch({
      onPeerGone: (meetingId) =>
        console.log('[call] media peer absent; awaiting sidecar lifecycle decision', meetingId),
    });
    const peerLinkWatch = createPeerLinkWatch({
      onWeakChange: host.notePeerWeak,
      onLost: (meetingId) =>
        console.log('[call] media peer link lost; awaiting sidecar lifecycle decision', meetingId),
      qualitySnapshot: media.connectionQualitySnapshot,
    });
    cleanups.push(
      peerWatch.reset,
      peerLinkWatch.reset,
      media.onConnectionQuality(peerLinkWatch.observeQuality),
      sfu.subscribeConn(() => {
        const { state } = sfu.getConnSnapshot();
        host.noteReconnecting(state === 'reconnecting');
        peerWatch.observeConn(state);
        peerLinkWatch.observeConn(state);
      }),
      media.onParticipantChange((participants) => {
        const others = participants.filter(({ isLocal }) => !isLocal);
        host.noteRemoteVideo(others.some(({ videoEnabled }) => videoEnabled));
        peerWatch.observePeers(others.map(({ did }) => did));
      }),
    );
    return { peerWatch, peerLinkWatch };
  }

  /**
   * Hangs up when the page closes, because many people end a call by closing the tab. That leaves
   * time for a single message only.
   */
  function hangUpWithPage(
    { getState }: CallRuntimeHost,
    { signal }: ReturnType<typeof createOneToOneMeetings>,
  ): () => void {
    return onPageEnd(() => {
      const { phase, meetingId } = getState();
      if (!['calling', 'connecting', 'connected', 'rekeying'].includes(phase)) return;
      // If the media server doesn't get this signal, this device finds out at the app's next start
      // how the call ended.
      signal(meetingId, SignalType.SIGNAL_TYPE_HANGUP).catch(() => {});
    });
  }

  return {
    /**
     * Creates what the signed-in user's calls need. Resolves to null if nobody is signed in on this
     * device.
     */
    async buildCallRuntime(host: CallRuntimeHost): Promise<CallRuntime | null> {
      const deviceSession = await loadDeviceSession();
      if (!deviceSession) {
        console.log('[call-runtime] 无设备会话,通话运行时不装配');
        return null;
      }
      const decryptor = await defaultDecryptorDeps();
      if (!decryptor) return null;

      device = deviceSession;
      const identity = meetingIdentityOf(deviceSession, ONE_TO_ONE_CLIENT_VERSION);
      const { self } = identity;
      const selfDid = self.did;
      host.noteOtherDeviceBusy(false);

      const meetings = createOneToOneMeetings({
        createMeetingRuntime,
        identity,
        codec: (meetingId, instanceId) =>
          createMeetingEnvelopeCodec({
            meetingId,
            instanceId,
            self,
            prepare: relay.prepareMeetingEnvelope,
            decryptor,
          }),
      });
      cleanups.push(() => {
        meetings.dispose().catch(logFailure('[call] meeting teardown failed'));
        decryptor.dispose();
      });

      const journal = createCallRecoveryRuntime({
        identity,
        meetings,
        calls: relay.calls,
        host,
        contacts,
        privacyPrefs,
        writeCallRecord,
        storage: { kvGet, kvSet },
        ingress: callEventIngress,
        createMeetingChannel,
      });
      await journal.recovery.load();
      const ringing = createRingingInvite({
        kind: 'call.invite',
        owner: deviceSession.did,
        storage: { get: secureGet, set: secureSet, remove: secureRemove },
        mayRing: (peer) => mayRing(ports, selfDid, peer),
        now: serverTimeNow,
      });
      const invite = await ringing.restore().catch(logFailure('[call] ringing invite not read:'));
      const ringsOn = invite && journal.recovery.ringsOn(invite.signal.meetingId);
      cleanups.push(journal.watchSnapshots(), journal.stop);
      journal.flushRecovery();

      async function takeSignal(event: Parameters<typeof host.onSignal>[0]): Promise<void> {
        ringing.keep(event);
        await host.onSignal(event);
      }
      if (ringsOn) takeSignal(invite).catch(logFailure('[call] does not ring on:'));
      else if (invite) ringing.forget(invite.signal.meetingId);
      relay.setCallSignalHandler((event) => {
        if (event.fromSelf) journal.noteOwnSignal(event);
        return event.signal.terminal ? journal.receiveTerminal(event) : takeSignal(event);
      });
      cleanups.push(() => relay.setCallSignalHandler(null));
      const watches = watchPeer(host);
      cleanups.push(
        startCallHealthFeed({ host, meetings, media, sfu }),
        hangUpWithPage(host, meetings),
      );

      return {
        managerDeps: {
          selfDid,
          deviceId: self.deviceId,
          meetings,
          signaling: relay.calls,
          media: createCallMediaPort(meetings, host.notify),
          recovery: journal.recovery,
          notify: host.notify,
          onRecord(record) {
            ringing.forget(record.meetingId);
            journal.onRecord(record);
          },
          shouldRing: (peer) => mayRing(ports, selfDid, peer),
          isInMeeting,
          knowsMeeting,
          hasAcceptedAnother,
          takeServerCheck,
        },
        deviceDeps: createDeviceDeps(host.notify),
        ...watches,
      };
    },

    /**
     * False if the user has signed in again since their calls were set up, because the phone then
     * has another device id.
     */
    async isCurrentDevice(): Promise<boolean> {
      const session = await loadDeviceSession();
      return session?.did !== device?.did || session?.deviceId === device?.deviceId;
    },

    teardownCallRuntime(): void {
      const last = cleanups;
      cleanups = [];
      for (const cleanup of last) {
        try {
          cleanup();
        } catch (error) {
          logFailure('[call-runtime] 解绑失败:')(error);
        }
      }
    },
  };
}

/** Whether this device is busy with a group meeting. One that only rings doesn't count. */
function isInMeeting(): boolean {
  const { meetingId, seededFromInvite } = conferenceState();
  return meetingId !== '' && !seededFromInvite;
}

/** Whether this device has joined the group meeting with this id, or was invited to it. */
const knowsMeeting = (meetingId: string): boolean =>
  conferenceState().meetingId === meetingId || pendingInvite()?.invite.meetingId === meetingId;

const hasAcceptedAnother = (caller: Did): boolean =>
  incomingCallHints.snapshot().some(({ action, callerDid }) => {
    const isAwaited = action?.kind === 'accept' && !action.redeemed;
    return isAwaited && !!callerDid && bodyOf(callerDid) !== bodyOf(caller);
  });
