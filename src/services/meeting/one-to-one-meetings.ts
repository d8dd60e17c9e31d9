/**
 * The meetings behind 1:1 calls. The caller creates a meeting and invites, the callee attends it:
 *
 *   caller: open ─ connect ─ invite … signal CANCEL or, after the answer, HANGUP
 *   callee: open ─ signal RINGING ─ standby ─ signal ACCEPT ─ connect … signal HANGUP
 *                └ signal BUSY              └ signal REJECT, BUSY
 *
 * The server accepts the invite only once the caller is in the room. The state of a call follows
 * from the server's snapshots, and listeners get each of them.
 */

import { equals } from 'uint8arrays/equals';
import type { Did } from '@/lib/did';
import { createListeners } from '@/lib/listeners';
import { receivedDid } from '@/lib/received-values';
import type { MeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import type { OnKeyProvider } from '@/services/sfu/sfu-connect';
import {
  type InviteWindow,
  MeetingKind,
  MeetingState,
  ResultCode,
  type Signal,
  SignalType,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { isOutcomeUncertain, MeetingChannelError } from './meeting-error';
import { isTerminalSnapshot } from './meeting-frames';
import { isRequestId, type MeetingIdentity, meetingRequestId } from './meeting-join';
import type { createMeetingRuntime, MeetingRuntime } from './meeting-runtime';
import { createSignalOpener, prepareMeetingSignal } from './meeting-signals';

const REFUSALS: readonly SignalType[] = [
  SignalType.SIGNAL_TYPE_REJECT,
  SignalType.SIGNAL_TYPE_BUSY,
];

interface OneToOneMeetingPorts {
  createMeetingRuntime: typeof createMeetingRuntime;
  identity: MeetingIdentity;
  /** Creates the codec that encrypts this device's signals in one meeting. */
  codec(meetingId: string, instanceId: Uint8Array): MeetingEnvelopeCodec;
}

interface Session {
  runtime: MeetingRuntime;
  peer: Did;
  unsubscribe: (() => void)[];
  /**
   * Encrypts the call's signals. Missing until this device has joined the meeting, and if the call
   * was over by then.
   */
  codec?: MeetingEnvelopeCodec;
  /** Decrypts the peer's signals. Missing as long as `codec`. */
  openSignal?: ReturnType<typeof createSignalOpener>;
  keys?: OnKeyProvider;
  /** A refusal that the server hasn't confirmed, so that it may have to be sent again. */
  refusal?: Signal;
}

/** `snapshot` is undefined if the channel has closed and it is unknown how the call ended. */
type SnapshotListener = (meetingId: string, snapshot: Snapshot | undefined) => void;

export type OneToOneMeetings = ReturnType<typeof createOneToOneMeetings>;

/** Connects a signed-in device to the meetings of its 1:1 calls. */
export function createOneToOneMeetings({
  createMeetingRuntime,
  identity,
  codec: codecFor,
}: OneToOneMeetingPorts) {
  const { self } = identity;
  const sessions = new Map<string, Session>();
  const listeners = createListeners<Parameters<SnapshotListener>>(
    '[1v1-meeting] snapshot consumer failed',
  );

  function session(meetingId: string): Session {
    const found = sessions.get(meetingId);
    if (!found) throw new Error('meeting session missing');
    return found;
  }

  /**
   * Connects to a meeting. Resolves with its first snapshot, after the listeners have received it.
   */
  async function open(
    meetingId: string,
    peerDid: Did,
    apiUrl: string,
    peerId: string,
    create: boolean,
  ): Promise<Snapshot> {
    const running = sessions.get(meetingId);
    if (running) return running.runtime.channel.open();

    const kind = MeetingKind.MEETING_KIND_ONE_TO_ONE;
    const runtime = createMeetingRuntime({
      ...identity,
      meetingId,
      apiUrl,
      peerId,
      create: create ? { kind, calleeDid: peerDid } : undefined,
      onKeyProvider: async (keyProvider, ownIdentity) => {
        const { keys } = session(meetingId);
        if (!keys) throw new Error('meeting media keys not installed');
        await keys(keyProvider, ownIdentity);
      },
    });
    const opened: Session = { runtime, peer: peerDid, unsubscribe: [] };
    sessions.set(meetingId, opened);
    opened.unsubscribe = listen(meetingId, opened);

    try {
      const snapshot = await runtime.channel.open();
      if (sessions.get(meetingId) !== opened) throw new Error('meeting locally closed');
      if (isRunningOneToOneCall(snapshot)) {
        opened.codec = runtime.ownCodec(codecFor(meetingId, snapshot.instanceId));
        opened.openSignal = createSignalOpener(
          opened.codec,
          (did) => receivedDid(did) === peerDid,
          '[1v1-meeting] encrypted event rejected',
        );
      }
      return snapshot;
    } catch (error) {
      // While this session was connecting, it may have been closed and replaced by a new one.
      if (sessions.get(meetingId) === opened) await close(meetingId);
      throw error;
    }
  }

  function listen(meetingId: string, opened: Session): (() => void)[] {
    const { channel } = opened.runtime;
    return [
      channel.subscribe(({ state, joinAck, signal }) => {
        if (state || joinAck) listeners.tell(meetingId, channel.getSnapshot());
        // What has happened follows from the server's snapshots.
        if (signal) opened.openSignal?.(signal);
      }),
      channel.subscribeStatus((status) => {
        if (status !== 'closed') return;
        const last = channel.getSnapshot();
        listeners.tell(meetingId, last && isTerminalSnapshot(last) ? last : undefined);
      }),
    ];
  }

  /**
   * Invites a person to the call. If that has happened before, the result is the earlier
   * invitation.
   */
  async function invite(meetingId: string, inviteeDid: Did): Promise<InviteWindow> {
    const { channel } = session(meetingId).runtime;
    const snapshot = channel.getSnapshot();
    const createId = snapshot?.createId;
    const inviteId = createId && isRequestId(createId) ? createId : meetingRequestId();
    const windowIn = (seen: Snapshot | undefined) =>
      seen?.invitations.find((window) => equals(window.inviteId, inviteId));
    const known = windowIn(snapshot);
    if (known) return known;

    const operation = channel.operation();
    const ask = async () => {
      const startInvite = { operation, inviteId, inviteeDids: [inviteeDid] };
      const { result } = await channel.request({ startInvite });
      if (!result?.invite) throw new Error('StartInvite missing window');
      return result.invite;
    };
    try {
      return await ask();
    } catch (error) {
      if (!isOutcomeUncertain(error)) throw error;
      return windowIn(await lookAgain(channel)) ?? ask();
    }
  }

  /**
   * Tells the peer what has become of the call, for example that it was accepted. `clickedAtMs` is
   * when the user answered, by the media server's clock.
   */
  async function signal(meetingId: string, type: SignalType, clickedAtMs?: number): Promise<void> {
    const current = session(meetingId);
    const { runtime, codec, peer } = current;
    const { channel } = runtime;
    if (type === SignalType.SIGNAL_TYPE_HANGUP || type === SignalType.SIGNAL_TYPE_CANCEL) {
      await channel.request({ leave: { operation: channel.operation() } });
      return;
    }
    if (!codec) throw new Error('meeting envelope unavailable');

    const { creator, invitations = [] } = channel.getSnapshot() ?? {};
    const [invitation] = invitations;
    // If the peer is the caller, this user's response goes only to the device that is calling, not
    // to the caller's other devices.
    const isCaller = creator?.deviceId.length === 16 && receivedDid(creator.did) === peer;
    const fields = { type: SignalType[type] };
    const sealed = await measureCallStep(
      meetingId,
      'signal_seal',
      () =>
        prepareMeetingSignal({
          channel,
          codec,
          recipients: [peer],
          type,
          content: { meetingId, ts: channel.serverNow() },
          inviteId: invitation?.inviteId,
          clickedAtMs: clickedAtMs === undefined ? undefined : BigInt(Math.trunc(clickedAtMs)),
          toDevice: isCaller ? creator.deviceId : undefined,
        }),
      { ...fields, pinned: isCaller },
    );
    const send = () => channel.request({ signal: sealed });
    try {
      await measureCallStep(meetingId, 'signal_ack', send, fields);
    } catch (error) {
      if (!isOutcomeUncertain(error)) throw error;
      if (type === SignalType.SIGNAL_TYPE_ACCEPT) {
        return reconcileAccept(meetingId, runtime, sealed, invitation, error);
      }
      if (REFUSALS.includes(type)) current.refusal = sealed;
      throw error;
    }
  }

  /**
   * Asks the media server whether it has received this device's "accept", and if not, sends it
   * again, unless it is too late.
   */
  async function reconcileAccept(
    meetingId: string,
    { channel }: MeetingRuntime,
    accept: Signal,
    invitation: InviteWindow | undefined,
    error: MeetingChannelError,
  ): Promise<void> {
    const status = channel.getStatus();
    console.warn('[1v1-meeting] reconcile uncertain accept', meetingId, error.code, status);
    const { answeredBy, state } = await lookAgain(channel);
    if (answeredBy?.did) {
      if (answeredBy.did === self.did && equals(answeredBy.deviceId, self.deviceId)) return;
      const code = ResultCode.RESULT_CODE_ANSWERED_ELSEWHERE;
      throw new MeetingChannelError(code, 'answered elsewhere');
    }
    const isRinging = state === MeetingState.MEETING_STATE_RINGING;
    const isLate = !invitation || channel.serverNow() > Number(invitation.acceptUntilMs);
    if (!isRinging || isLate) throw error;
    await channel.request({ signal: accept });
  }

  /** Leaves the meeting. Its listeners aren't called any more. */
  async function close(meetingId: string): Promise<void> {
    const closing = sessions.get(meetingId);
    if (!closing) return;
    sessions.delete(meetingId);
    for (const unsubscribe of closing.unsubscribe) unsubscribe();

    const farewell = sayGoodbye(closing).catch(({ code }) => {
      // If the meeting is already over, the server refuses the request to leave it, which needs no
      // warning.
      const last = closing.runtime.channel.getSnapshot();
      if (last && isTerminalSnapshot(last)) return;
      const text = '[1v1-meeting] leave acknowledgement unavailable after local close';
      console.warn(text, meetingId, code);
    });
    await closing.runtime.dispose(farewell);
  }

  return {
    subscribe: (listener: SnapshotListener) => listeners.add(listener),
    open,
    session,
    snapshot: (meetingId: string): Snapshot | undefined =>
      sessions.get(meetingId)?.runtime.channel.getSnapshot(),
    /** The time by the media server's clock. */
    now: (meetingId: string): number => session(meetingId).runtime.channel.serverNow(),

    /** Enters the room with sound and video. May be called again after a failure. */
    async connect(meetingId: string, keys: OnKeyProvider) {
      const entering = session(meetingId);
      entering.keys = keys;
      return entering.runtime.connectMedia();
    },

    /**
     * Enters the room as the callee, while the call is still ringing. Returns whether that worked.
     */
    async standby(meetingId: string, keys: OnKeyProvider): Promise<boolean> {
      const waiting = sessions.get(meetingId);
      if (!waiting) return false;
      waiting.keys = keys;
      return (await waiting.runtime.startStandby()) !== undefined;
    },

    invite,
    signal,
    close,

    async dispose(): Promise<void> {
      await Promise.all([...sessions.keys()].map(close));
      listeners.clear();
    },
  };
}

/**
 * Tells the server that this device has left. People often hang up because their connection is bad,
 * so this waits until the channel is back. If this device has declined the call and the server
 * hasn't confirmed that, it declines again instead, because the call would go on ringing if it only
 * left.
 */
async function sayGoodbye({ runtime: { channel }, refusal }: Session): Promise<void> {
  const last = channel.getSnapshot();
  if (channel.getStatus() === 'closed' || !last || !isRunningOneToOneCall(last)) return;
  const found = await channel.open();
  if (!isRunningOneToOneCall(found)) return;
  const isRinging = found.state === MeetingState.MEETING_STATE_RINGING;
  await channel.request(
    isRinging && refusal ? { signal: refusal } : { leave: { operation: channel.operation() } },
  );
}

/**
 * Fetches a fresh snapshot once the server can be reached, to see whether it has carried out a
 * request that got no answer.
 */
async function lookAgain(channel: MeetingRuntime['channel']): Promise<Snapshot> {
  await channel.afterSync();
  return channel.getStatus() === 'ready' ? channel.sync() : channel.open();
}

/**
 * Whether this is a 1:1 call that is ringing or running. Group meetings don't count: a stranger may
 * name one in a call, and hanging up on the stranger must not end the meeting.
 */
const isRunningOneToOneCall = ({ kind, state }: Snapshot): boolean =>
  kind !== MeetingKind.MEETING_KIND_GROUP &&
  (state === MeetingState.MEETING_STATE_RINGING || state === MeetingState.MEETING_STATE_ACTIVE);
