import type { Did } from '@/lib/did';
import { createMeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import { isTerminalSnapshot } from '@/services/meeting/meeting-frames';
import { meetingIdentityOf } from '@/services/meeting/meeting-join';
import { createMeetingRuntime, type MeetingRuntime } from '@/services/meeting/meeting-runtime';
import { createSignalOpener } from '@/services/meeting/meeting-signals';
import { type DecryptorDeps, defaultDecryptorDeps } from '@/services/relay/decryptor-deps';
import { relayService } from '@/services/relay/relay-service';
import {
  type DeviceIdentity,
  MeetingKind,
  MeetingState,
  ResultCode,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { createGroupMeetingSession, type GroupMeetingSession } from './group-meeting-session';

const CLIENT_VERSION = '0.6.0';

export interface ConferenceSessionRequest {
  meetingId: string;
  apiUrl: string;
  peerId: string;
  /** True if the meeting is new and this device is its host. */
  create?: boolean;
}

/** An open connection of this device to a group meeting. */
export interface ConferenceSession {
  session: GroupMeetingSession;
  /** Sets the room's media keys. Missing until the meeting was started or joined. */
  keys?: () => Promise<void>;
  dispose(): Promise<void>;
}

/** Connects to a meeting's media server. `onClosed` is called when that connection has closed. */
export async function createConferenceSession(
  { meetingId, apiUrl, peerId, create }: ConferenceSessionRequest,
  onClosed: () => void,
): Promise<ConferenceSession> {
  const own = await loadDeviceSession();
  const decryptor = own && (await defaultDecryptorDeps());
  if (!own || !decryptor) throw new Error('conference identity unavailable');

  const identity = meetingIdentityOf(own, CLIENT_VERSION);
  let conference: ConferenceSession | undefined;
  let runtime: MeetingRuntime | undefined;
  try {
    runtime = createMeetingRuntime({
      ...identity,
      ...{ meetingId, apiUrl, peerId },
      ...(create && { create: { kind: MeetingKind.MEETING_KIND_GROUP } }),
      async onKeyProvider() {
        if (!conference?.keys) throw new Error('conference media keys unavailable');
        await conference.keys();
      },
    });
    const { instanceId } = requireRunning(await runtime.channel.open());
    conference = bind(runtime, identity.self, decryptor, instanceId, onClosed);
    return conference;
  } catch (error) {
    decryptor.dispose();
    await runtime?.dispose();
    throw error;
  }
}

function bind(
  runtime: MeetingRuntime,
  self: DeviceIdentity & { did: Did },
  decryptor: DecryptorDeps,
  instanceId: Uint8Array,
  onClosed: () => void,
): ConferenceSession {
  const { channel } = runtime;
  const codec = runtime.ownCodec(
    createMeetingEnvelopeCodec({
      ...{ meetingId: channel.getSnapshot()?.meetingId ?? '', instanceId, self, decryptor },
      prepare: relayService.prepareMeetingEnvelope,
    }),
  );

  const openSignal = createSignalOpener(
    codec,
    (did) => isExpected(channel.getSnapshot(), did),
    '[conference-session] rejected encrypted event',
  );
  const stopOpening = channel.subscribe(({ signal }) => signal && openSignal(signal));
  function release(): void {
    stopOpening();
    decryptor.dispose();
  }
  channel.subscribeStatus((status) => {
    if (status !== 'closed') return;
    release();
    onClosed();
  });
  return {
    session: createGroupMeetingSession({ runtime, self, codec }),
    dispose(): Promise<void> {
      release();
      return runtime.dispose();
    },
  };
}

/** Whether this person is in the meeting or invited to it. */
const isExpected = (snapshot: Snapshot | undefined, did: string): boolean =>
  snapshot !== undefined &&
  (snapshot.mediaMembers.some(({ device }) => device?.did === did) ||
    snapshot.invitations.some(({ inviteeDids }) => inviteeDids.includes(did)));

function requireRunning(snapshot: Snapshot): Snapshot {
  if (isTerminalSnapshot(snapshot)) {
    const hasEnded = snapshot.state === MeetingState.MEETING_STATE_ENDED;
    const code = hasEnded ? ResultCode.RESULT_CODE_ENDED : ResultCode.RESULT_CODE_NOT_FOUND;
    throw new MeetingChannelError(code, 'conference no longer exists');
  }
  const isGroup = snapshot.kind === MeetingKind.MEETING_KIND_GROUP;
  if (!isGroup || snapshot.state !== MeetingState.MEETING_STATE_ACTIVE) {
    throw new Error('conference is not active');
  }
  return snapshot;
}
