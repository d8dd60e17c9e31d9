import { equalBytes } from '@noble/curves/utils.js';
import { canonicalDid, type Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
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
  /** This session never disposes the runtime. The code that uses the session has to. */
  runtime: Pick<MeetingRuntime, 'channel' | 'connectMedia' | 'dispose'>;
  self: DeviceIdentity & { did: Did };
  codec: MeetingEnvelopeCodec;
  sleep?(ms: number): Promise<void>;
}

export type GroupMeetingSession = ReturnType<typeof createGroupMeetingSession>;

/**
 * Sends this device's requests in one group meeting. If an answer gets lost, the server may or may
 * not have carried out the request:
 *
 *   answered        → done or refused: another attempt sends a new request
 *   `join` lost     → a fresh snapshot tells whether this device has joined; if not, and if it
 *                     still may, the same request is sent again
 *   `control` lost  → if the host tries the same action again, the same request is sent again
 *
 * The server carries out a repeated request only once.
 */
export function createGroupMeetingSession(ports: GroupMeetingSessionPorts) {
  const { runtime, self, codec, sleep = pause } = ports;
  const { channel } = runtime;
  const running = createSharedRuns<void>();
  /** Host actions whose outcome is unknown. The keys consist of the action and the target. */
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

  /**
   * Forgets the host's actions on this member whose outcome is unknown. Otherwise muting somebody
   * again after an unmute could repeat the old request, which the server doesn't carry out twice.
   */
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
        recipients: [canonicalDid(inviter.did)],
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
    // The server may answer before it sends the new list of members. Without this device in that
    // list, the meeting would count as over.
    if (!ownMember()) await reconcile();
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

    /**
     * This device's entry among the members with sound and video. Undefined if it isn't one of
     * them.
     */
    ownMember,
    /** Whether another device of this user is in the meeting. */
    otherDeviceJoined,

    /**
     * Opens a period in which the invitee may join. `inviteeDid` has to be in lower case, with
     * "did:zq:".
     */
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

    /**
     * Asks the server to let this device into the meeting. `answeredAtMs` is when the user
     * answered, by the clock of that server.
     */
    join(window: InviteWindow, answeredAtMs: number): Promise<void> {
      admission ??= admit(window, answeredAtMs).catch((error) => {
        admission = undefined;
        if (!isOutcomeUncertain(error)) admissionFrame = undefined;
        throw error;
      });
      return admission;
    },

    /** Sends an action of the host. Every action needs a target, except ending the meeting. */
    control(action: CtrlAction, target: Did = NOBODY): Promise<void> {
      const key = `${action}:${target}`;
      return running.run(key, () => sendControl(key, action, target));
    },

    async leave(): Promise<void> {
      if (channel.getSnapshot()?.state !== MeetingState.MEETING_STATE_ACTIVE) return;
      leaveFrame ??= { leave: { operation: channel.operation() } };
      // People often leave because their connection is bad, so the server is told once it can be
      // reached again.
      await channel.open();
      await channel.request(leaveFrame);
    },
  };
}
