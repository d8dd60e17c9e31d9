import { equalBytes } from '@noble/curves/utils.js';
import type { Did } from '@/lib/did';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause } from '@/lib/wait';
import type { MeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import { isOutcomeUncertain, MeetingChannelError } from '@/services/meeting/meeting-error';
import { meetingRequestId } from '@/services/meeting/meeting-join';
import type { MeetingRuntime } from '@/services/meeting/meeting-runtime';
import { prepareMeetingSignal } from '@/services/meeting/meeting-signals';
import {
  type ClientFrame,
  type CtrlAction,
  type DeviceIdentity,
  type InviteWindow,
  type MediaMember,
  MeetingState,
  ResultCode,
  SignalType,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';

const INVITE_RETRY_MS = 200;
const INVITE_RETRIES = 15;

export interface GroupMeetingSessionPorts {
  /** Whoever made it disposes it. */
  runtime: Pick<MeetingRuntime, 'channel' | 'connectMedia' | 'dispose'>;
  /** This device. */
  self: DeviceIdentity;
  codec: MeetingEnvelopeCodec;
  sleep?(ms: number): Promise<void>;
}

export type GroupMeetingSession = ReturnType<typeof createGroupMeetingSession>;

/**
 * What this device does in one group meeting. An answer can get lost on its way, and then nobody
 * knows whether the server has done what it was asked:
 *
 *   answered → done or refused: the next time is a new request
 *   lost     → look at a fresh snapshot ─ done: fine
 *                                       └ unclear: the very same frame again, which the server does once
 */
export function createGroupMeetingSession(ports: GroupMeetingSessionPorts) {
  const { runtime, self, codec, sleep = pause } = ports;
  const { channel } = runtime;
  const running = createSharedRuns<void>();
  /** Controls whose end isn't known, by action and target. */
  const controls = new Map<string, { frame: Partial<ClientFrame>; target: Did }>();
  let admission: Promise<void> | undefined;
  let admissionFrame: Partial<ClientFrame> | undefined;
  let leaveFrame: Partial<ClientFrame> | undefined;

  const ownDevices = (snapshot: Snapshot | undefined): MediaMember[] =>
    snapshot?.mediaMembers.filter(({ device }) => device?.did === self.did) ?? [];

  const isThisDevice = ({ device }: MediaMember): boolean =>
    device !== undefined && equalBytes(device.deviceId, self.deviceId);

  const ownMember = (): MediaMember | undefined =>
    ownDevices(channel.getSnapshot()).find(isThisDevice);

  const otherDeviceJoined = (): boolean =>
    ownDevices(channel.getSnapshot()).some((member) => !isThisDevice(member));

  const reconcile = () => (channel.getStatus() === 'ready' ? channel.sync() : channel.open());

  /** The server would take an old control for one that it has already done since. */
  function forgetControlsOf(target: Did): void {
    for (const [key, control] of controls) if (control.target === target) controls.delete(key);
  }

  async function admit(
    { inviter, inviteId, startedAtMs, deadlineMs, acceptUntilMs }: InviteWindow,
    answeredAtMs: number,
  ): Promise<void> {
    if (ownMember()) return;
    const clickedAtMs = BigInt(Math.trunc(answeredAtMs));
    if (!inviter || clickedAtMs < startedAtMs || clickedAtMs > deadlineMs) {
      const code = ResultCode.RESULT_CODE_INVITE_EXPIRED;
      throw new MeetingChannelError(code, 'group invitation expired');
    }
    admissionFrame ??= {
      signal: await prepareMeetingSignal({
        ...{ channel, codec, inviteId, clickedAtMs },
        recipients: [inviter.did],
        type: SignalType.SIGNAL_TYPE_GROUP_JOIN,
        content: { meetingId: channel.getSnapshot()?.meetingId ?? '', ts: answeredAtMs },
      }),
    };
    try {
      await channel.request(admissionFrame);
    } catch (error) {
      if (!isOutcomeUncertain(error)) throw error;
      console.log('[group-meeting] reconciling admission', error.code);
      await reconcile();
      if (ownMember()) return;
      if (otherDeviceJoined()) {
        const code = ResultCode.RESULT_CODE_ANSWERED_ELSEWHERE;
        throw new MeetingChannelError(code, 'answered elsewhere');
      }
      if (channel.serverNow() > Number(acceptUntilMs)) throw error;
      await channel.request(admissionFrame);
    }
  }

  async function sendControl(key: string, action: CtrlAction, target: Did): Promise<void> {
    const control = controls.get(key) ?? {
      frame: { ctrl: { operation: channel.operation(), action, targetDid: target } },
      target,
    };
    controls.set(key, control);
    try {
      await channel.request(control.frame);
      forgetControlsOf(target);
    } catch (error) {
      if (isOutcomeUncertain(error)) {
        const about = { action, code: error.code };
        console.warn('[group-meeting] control outcome uncertain; retaining operation', about);
        await reconcile();
      } else controls.delete(key);
      throw error;
    }
  }

  return {
    runtime,
    self,
    channel,

    /** This device among those that may send and see. */
    ownMember,
    /** Another device of this identity is in the meeting. */
    otherDeviceJoined,

    /** Opens a window in which somebody may join. Takes a canonical DID. */
    async invite(inviteeDid: Did): Promise<InviteWindow> {
      const frame = {
        startInvite: {
          operation: channel.operation(),
          inviteId: meetingRequestId(),
          inviteeDids: [inviteeDid],
        },
      };
      for (let retry = 1; ; retry += 1) {
        try {
          const { result } = await channel.request(frame);
          if (!result?.invite) throw new Error('group StartInvite returned no window');
          forgetControlsOf(inviteeDid);
          return result.invite;
        } catch (error) {
          const isTooEarly =
            error instanceof MeetingChannelError &&
            error.code === ResultCode.RESULT_CODE_INVALID_STATE;
          if (!isTooEarly || retry > INVITE_RETRIES) throw error;
          console.log('[group-meeting] invite refused before host media is up, retrying', retry);
          await sleep(INVITE_RETRY_MS);
        }
      }
    },

    /** Becomes a member. The time is the server's, of the moment in which the user answered. */
    join(window: InviteWindow, answeredAtMs: number): Promise<void> {
      admission ??= admit(window, answeredAtMs).catch((error) => {
        admission = undefined;
        if (!isOutcomeUncertain(error)) admissionFrame = undefined;
        throw error;
      });
      return admission;
    },

    /** For the host. Without a target it is about all. */
    control(action: CtrlAction, target: Did = ''): Promise<void> {
      const key = `${action}:${target}`;
      return running.run(key, () => sendControl(key, action, target));
    },

    async leave(): Promise<void> {
      if (channel.getSnapshot()?.state !== MeetingState.MEETING_STATE_ACTIVE) return;
      leaveFrame ??= { leave: { operation: channel.operation() } };
      // People leave when the connection is bad: the others hear of it once the channel is back.
      await channel.open();
      await channel.request(leaveFrame);
    },
  };
}
