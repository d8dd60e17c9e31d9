import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { onPageEnd } from '@/platform/page-end';
import { mayRing } from '@/services/call/call-gate';
import type { CallManagerPorts } from '@/services/call/call-manager';
import type { DeviceControllerPorts } from '@/services/call/device-controller';
import type { CallRuntimeHost } from '@/services/call/device-store/call-store-types';
import { createMeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import type { takeServerCheck } from '@/services/call/signals/server-checks';
import { ONE_TO_ONE_CLIENT_VERSION } from '@/services/call-media/participant-identity';
import { createPeerLinkWatch, type PeerLinkWatch } from '@/services/call-media/peer-link-watch';
import {
  createPeerPresenceWatch,
  type PeerPresenceWatch,
} from '@/services/call-media/peer-presence-watch';
import type { DeviceSession } from '@/services/e2ee/create-device-session';
import { meetingIdentityOf } from '@/services/meeting/meeting-join';
import type { createMeetingRuntime } from '@/services/meeting/meeting-runtime';
import { createOneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import type { DecryptorDeps } from '@/services/relay/decryptor-deps';
import type { relayService } from '@/services/relay/relay-service';
import type * as SfuConnection from '@/services/sfu/sfu-connection';
import { SignalType } from '@/services/wire/gen/signal-v1-meeting';
import { startCallHealthFeed } from './call-health-feed';
import { createCallRecoveryRuntime } from './call-recovery-runtime';
import { type CallMediaPorts, createCallMediaPort, createDeviceDeps } from './call-runtime-media';
import { createRingingInvite } from './ringing-invite';

interface CallRuntimePorts
  extends Omit<CallMediaPorts, 'meetings' | 'sfu' | 'notify'>,
    Pick<
      Parameters<typeof createCallRecoveryRuntime>[0],
      | 'storage'
      | 'ingress'
      | 'contacts'
      | 'privacyPrefs'
      | 'writeCallRecord'
      | 'createMeetingChannel'
    > {
  secrets: Parameters<typeof createRingingInvite>[0]['storage'];
  loadDeviceSession(): Promise<DeviceSession | null>;
  defaultDecryptorDeps(): Promise<DecryptorDeps | null>;
  relay: Pick<typeof relayService, 'calls' | 'prepareMeetingEnvelope' | 'setCallSignalHandler'>;
  sfu: typeof SfuConnection;
  createMeetingRuntime: typeof createMeetingRuntime;
  /** Whether this device is in a group meeting. */
  isInMeeting(): boolean;
  /** Whether this device has joined the group meeting with this id, or was invited to it. */
  knowsMeeting(meetingId: string): boolean;
  hasAcceptedAnother(caller: Did): boolean;
  takeServerCheck: typeof takeServerCheck;
  onPageEnd: typeof onPageEnd;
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
  const { relay, media, sfu, contacts, privacyPrefs } = ports;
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
    return ports.onPageEnd(() => {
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
      const deviceSession = await ports.loadDeviceSession();
      if (!deviceSession) {
        console.log('[call-runtime] 无设备会话,通话运行时不装配');
        return null;
      }
      const decryptor = await ports.defaultDecryptorDeps();
      if (!decryptor) return null;

      device = deviceSession;
      const identity = meetingIdentityOf(deviceSession, ONE_TO_ONE_CLIENT_VERSION);
      const { self } = identity;
      const selfDid = self.did;
      host.noteOtherDeviceBusy(false);

      const meetings = createOneToOneMeetings({
        createMeetingRuntime: ports.createMeetingRuntime,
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
        storage: ports.storage,
        ingress: ports.ingress,
        writeCallRecord: ports.writeCallRecord,
        createMeetingChannel: ports.createMeetingChannel,
      });
      await journal.recovery.load();
      const ringing = createRingingInvite({
        kind: 'call.invite',
        owner: deviceSession.did,
        storage: ports.secrets,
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

      const { prewarmer, permissions, foreground } = ports;
      const { isInMeeting, knowsMeeting, hasAcceptedAnother, takeServerCheck } = ports;
      return {
        managerDeps: {
          selfDid,
          deviceId: self.deviceId,
          meetings,
          signaling: relay.calls,
          media: createCallMediaPort({
            meetings,
            media,
            sfu,
            prewarmer,
            permissions,
            foreground,
            notify: host.notify,
          }),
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
        deviceDeps: createDeviceDeps({ media, sfu, permissions }, host.notify),
        ...watches,
      };
    },

    /**
     * False if the user has signed in again since their calls were set up, because the phone then
     * has another device id.
     */
    async isCurrentDevice(): Promise<boolean> {
      const session = await ports.loadDeviceSession();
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
