import type { createMeetingChannel } from '@/services/meeting/meeting-channel';
import { createMeetingJoinSigner, type MeetingIdentity } from '@/services/meeting/meeting-join';
import {
  type DeviceIdentity,
  JoinMode,
  MeetingState,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { CallRecoveryContext } from './recovery-entries';

type Channel = ReturnType<typeof createMeetingChannel>;

export interface RecoveryJoinPorts {
  identity: MeetingIdentity;
  createMeetingChannel: typeof createMeetingChannel;
}

/** Asks the media server how a call ended that this device no longer follows. */
export function createRecoveryJoin({ identity, createMeetingChannel }: RecoveryJoinPorts) {
  const { self, clientVersion, signer, grant } = identity;
  const channels = new Set<Channel>();
  let isStopped = false;

  const open = ({ apiUrl, meetingId }: CallRecoveryContext): Channel =>
    createMeetingChannel({
      apiUrl,
      join: {
        ...{ ...self, meetingId, clientVersion },
        mode: JoinMode.JOIN_MODE_ATTEND,
        createId: new Uint8Array(16),
      },
      signJoin: createMeetingJoinSigner(signer, grant),
    });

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
