import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { ONE_TO_ONE_CLIENT_VERSION } from '@/services/call-media/participant-identity';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { createMeetingChannel } from '@/services/meeting/meeting-channel';
import type { createMeetingJoinSigner } from '@/services/meeting/meeting-join';
import {
  type DeviceIdentity,
  JoinMode,
  MeetingState,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { CallRecoveryContext } from './recovery-entries';

type Channel = ReturnType<typeof createMeetingChannel>;

export interface RecoveryJoinPorts {
  self: { did: Did; deviceId: Uint8Array };
  deviceSession: Pick<DeviceSession, 'signerSk' | 'signerPub' | 'grant'>;
  createMeetingChannel: typeof createMeetingChannel;
  createMeetingJoinSigner: typeof createMeetingJoinSigner;
}

/** Asks the media server how a call ended that this device no longer follows. */
export function createRecoveryJoin({ self, deviceSession, ...meetings }: RecoveryJoinPorts) {
  const channels = new Set<Channel>();
  let isStopped = false;

  const open = ({ apiUrl, meetingId }: CallRecoveryContext): Channel => {
    const { signerSk, signerPub, grant } = deviceSession;
    const signer = { secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) };
    return meetings.createMeetingChannel({
      apiUrl,
      join: {
        ...{ meetingId, did: self.did, deviceId: self.deviceId },
        mode: JoinMode.JOIN_MODE_ATTEND,
        createId: new Uint8Array(16),
        clientVersion: ONE_TO_ONE_CLIENT_VERSION,
      },
      signJoin: meetings.createMeetingJoinSigner(signer, grant),
    });
  };

  const isSelf = (device: DeviceIdentity | undefined): boolean =>
    device?.did === self.did && device.deviceId.join() === self.deviceId.join();

  /**
   * Whether the meeting still goes on because the app was killed before this device could leave it.
   */
  const isAbandoned = ({ participant }: CallRecoveryContext, seen: Snapshot): boolean =>
    participant &&
    (isSelf(seen.creator) || isSelf(seen.answeredBy)) &&
    (seen.state === MeetingState.MEETING_STATE_RINGING ||
      seen.state === MeetingState.MEETING_STATE_ACTIVE);

  async function leave(channel: Channel, seen: Snapshot): Promise<Snapshot> {
    await channel.request({ leave: { operation: channel.operation() } });
    const after = channel.getSnapshot() ?? seen;
    return after.state === MeetingState.MEETING_STATE_ENDED ? after : channel.sync();
  }

  return {
    async recover(context: CallRecoveryContext): Promise<Snapshot> {
      const channel = open(context);
      channels.add(channel);
      try {
        const seen = await channel.open();
        if (isStopped) throw new Error('call recovery account disposed');
        const { instanceId } = seen;
        if (
          instanceId.length > 0 &&
          context.instanceId.some((byte, at) => byte !== instanceId[at])
        ) {
          throw new Error('recovery instance mismatch');
        }
        return isAbandoned(context, seen) ? await leave(channel, seen) : seen;
      } finally {
        channels.delete(channel);
        channel.close();
      }
    },

    stop(): void {
      isStopped = true;
      for (const channel of channels) channel.close();
    },
  };
}
