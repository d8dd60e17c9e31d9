/**
 * Everything that a device needs while it takes part in a meeting: the channel, the connection to
 * the media room, and the codecs for encrypted signals. While a call is ringing, the callee's device
 * already waits in the room:
 *
 *   channel ready ─ startStandby ─► waiting in the room, unheard ─┐
 *         └──────── connectMedia ─── may speak now, or enters ────┴─► in the room
 *
 * All of it is released when the channel closes, when the device is removed from the meeting, and
 * by `dispose`.
 */

import { equals } from 'uint8arrays/equals';
import type { Did } from '@/lib/did';
import { hasCode, logFailure, messageOf } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { wait } from '@/lib/wait';
import type { MeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import { logCallStage, measureCallStep } from '@/services/call-media/call-step-timing';
import { liveKitClient } from '@/services/call-media/media-client';
import { CALL_HEARTBEAT_MS, CALL_LOSS_TIMEOUT_MS } from '@/services/call-media/network-health';
import { isDeviceIdentity, isOwnIdentity } from '@/services/call-media/participant-identity';
import {
  MEDIA_NOT_WANTED,
  type OnKeyProvider,
  type SfuConnection,
} from '@/services/sfu/sfu-connect';
import * as sfuConnection from '@/services/sfu/sfu-connection';
import { sfuSelector } from '@/services/sfu/sfu-selector';
import {
  JoinMode,
  type MediaTicket,
  MeetingKind,
  PeerEventKind,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { createMeetingChannel } from './meeting-channel';
import { MeetingChannelError } from './meeting-error';
import { isTerminalSnapshot } from './meeting-frames';
import { createMeetingJoinSigner, type MeetingIdentity, meetingRequestId } from './meeting-join';

/**
 * While a call rings, the device already connects to the media room. If the user answers sooner, it
 * waits this long for that connection before it begins a new one.
 */
const STANDBY_WAIT_MS = 2500;
const PROMOTION_WAIT_MS = 1500;
/**
 * If the media have been disconnected for longer than this when a meeting closes, the connection
 * counts as failed.
 */
const MEDIA_GAP_MS = 3 * CALL_HEARTBEAT_MS;
/**
 * A user who gives up a new meeting before it began may just have changed their mind. After this
 * time, the server counts as failed.
 */
const BEGIN_MS = 5000;

export interface MeetingRuntimeOptions extends MeetingIdentity {
  meetingId: string;
  apiUrl: string;
  peerId: string;
  /** The meeting to create. Missing if it exists already. */
  create?: { kind: MeetingKind; calleeDid?: Did };
  /** Called before this device enters the room, to set the meeting's media keys. */
  onKeyProvider: OnKeyProvider;
}

interface MeetingRuntimePorts {
  createMeetingChannel: typeof createMeetingChannel;
  sfu: Pick<
    typeof sfuConnection,
    'connectMeetingMedia' | 'disconnectFromSfuIfMeeting' | 'promoteStandbyMedia'
  >;
  selector: Pick<typeof sfuSelector, 'expire' | 'reportFailure'>;
  media: Pick<
    typeof liveKitClient,
    'raw' | 'connectionStateSnapshot' | 'connectionQualitySnapshot' | 'silenceCallAudio'
  >;
  nowMonotonic(): number;
}

export type MeetingRuntime = ReturnType<ReturnType<typeof createMeetingRuntimes>>;

export function createMeetingRuntimes(ports: MeetingRuntimePorts) {
  const { createMeetingChannel, sfu, selector, media, nowMonotonic } = ports;

  /**
   * Creates what a device needs while it is in a meeting, but doesn't connect. To connect, call
   * `channel.open`.
   */
  return function createMeetingRuntime(options: MeetingRuntimeOptions) {
    const { meetingId, apiUrl, peerId, self, onKeyProvider } = options;
    const channel = createMeetingChannel({
      apiUrl,
      join: joinOf(options),
      signJoin: createMeetingJoinSigner(options.signer, options.grant),
      mediaAlive,
    });
    const createdAt = nowMonotonic();
    const end = new AbortController();
    const codecs: Pick<MeetingEnvelopeCodec, 'dispose'>[] = [];
    let standby: { stop: AbortController; task: Promise<SfuConnection | undefined> } | undefined;
    let connecting: Promise<SfuConnection> | undefined;
    let hasAskedForMedia = false;
    /** Whether an attempt to enter the room has failed, and not because this device has left. */
    let wasShutOut = false;
    let disposal: Promise<void> | undefined;
    /** When the media were last connected. Undefined if they never were. */
    let mediaSeenAt: number | undefined;

    const watchdog = setInterval(() => {
      if (mediaAlive()) noteMedia();
      else if (mediaSeenAt !== undefined && nowMonotonic() - mediaSeenAt >= CALL_LOSS_TIMEOUT_MS) {
        channel.close(new MeetingChannelError('TIMEOUT', 'media recovery expired'));
      }
    }, CALL_HEARTBEAT_MS);
    channel.subscribeStatus((status) => {
      // The media server may be down. If the user hangs up and calls again, the new call has to
      // check which servers are running.
      if (status === 'reconnecting') selector.expire();
      if (status !== 'closed') return;
      if (hasFailed()) selector.expire();
      // A server may say that it is well, and yet take no meeting. Each new call would select it
      // again. Servers of others' meetings don't count, because an invitation can name any.
      if (options.create && neverBegan()) selector.reportFailure(peerId);
      dispose().catch(logFailure('[meeting] terminal cleanup failed'));
    });
    channel.subscribe(({ peer }) => {
      if (peer?.kind !== PeerEventKind.PEER_EVENT_KIND_KICKED || !peer.device) return;
      const { did, deviceId } = peer.device;
      // If the server removes somebody from the meeting without naming a device, it means all their
      // devices.
      const isOurs = deviceId.length === 0 || equals(deviceId, self.deviceId);
      if (did !== self.did || !isOurs) return;
      dispose().catch(logFailure('[meeting] kicked cleanup failed'));
    });

    function noteMedia(): void {
      mediaSeenAt = nowMonotonic();
    }

    function mediaAlive(): boolean {
      return (
        media.raw?.name === meetingId &&
        media.connectionStateSnapshot() === 'connected' &&
        !media
          .connectionQualitySnapshot()
          .some(({ isLocal, quality }) => isLocal && quality === 'lost')
      );
    }

    /** Whether the media failed or, if they weren't requested yet, the channel never connected. */
    function hasFailed(): boolean {
      if (!hasAskedForMedia) return !channel.getSnapshot();
      return mediaSeenAt === undefined || nowMonotonic() - mediaSeenAt > MEDIA_GAP_MS;
    }

    function neverBegan(): boolean {
      // A user who gives up disposes of this runtime or tells the server, which then ends the
      // meeting. If the channel closes without either, the server has refused it or can't be reached.
      // It may also take every meeting, but let nobody into its room.
      const last = channel.getSnapshot();
      const isOver = last !== undefined && isTerminalSnapshot(last);
      const mayBeByUser = isOver || (disposal !== undefined && !wasShutOut);
      const hadTime = nowMonotonic() - createdAt >= BEGIN_MS;
      return (hadTime || !mayBeByUser) && hasFailed() && mediaSeenAt === undefined;
    }

    function assertAlive(): void {
      if (end.signal.aborted) throw new Error('meeting disposed');
    }

    async function newTicket(): Promise<MediaTicket | undefined> {
      const { result } = await channel.request({
        refreshTicket: { operation: channel.operation() },
      });
      return result?.ticket;
    }

    function enterRoom(ticket: MediaTicket, signal: AbortSignal, isStandby = false) {
      if (!isOwnIdentity(ticket.identity, self.did, self.deviceId)) {
        throw new Error('meeting ticket identity is not this device');
      }
      return sfu.connectMeetingMedia({
        meetingId,
        identity: ticket.identity,
        peerId,
        ticket,
        signal,
        now: channel.serverNow(),
        onKeyProvider,
        standby: isStandby,
        isLoud: channel.getSnapshot()?.kind === MeetingKind.MEETING_KIND_GROUP,
      });
    }

    // While the call is ringing, the callee's device already waits in the room, so that the call
    // begins at once after the answer.

    function startStandby(): Promise<SfuConnection | undefined> {
      if (standby) return standby.task;
      if (end.signal.aborted || hasAskedForMedia || channel.getStatus() !== 'ready') {
        return Promise.resolve(undefined);
      }
      const stop = new AbortController();
      standby = { stop, task: waitInRoom(stop.signal) };
      return standby.task;
    }

    async function waitInRoom(signal: AbortSignal): Promise<SfuConnection | undefined> {
      try {
        const ticket = await measureCallStep(meetingId, 'standby_ticket', newTicket);
        // This ticket only lets the device wait in the room. Once the call is answered, the device
        // gets another ticket with more rights.
        channel.dropTicket();
        if (!ticket || signal.aborted) return undefined;
        const perDevice = isDeviceIdentity(ticket.identity);
        logCallStage(meetingId, 'standby_identity', { perDevice });
        return await enterRoom(ticket, signal, true);
      } catch (error) {
        const code = String(Object(error).code ?? '');
        const message = messageOf(error).slice(0, 160);
        console.warn('[meeting] standby unavailable', code, message);
        const fields = { code, message, aborted: signal.aborted };
        logCallStage(meetingId, 'standby_failed', fields, 'warn');
        return undefined;
      }
    }

    /**
     * Uses the connection that was made while the call rang. If that fails, leaves the room, so
     * that the device can enter it again.
     */
    async function promote(): Promise<SfuConnection | undefined> {
      if (!standby) return undefined;
      const { stop, task } = standby;
      const patience = new AbortController();
      const waiting = await Promise.race([task, wait(STANDBY_WAIT_MS, patience.signal)]);
      patience.abort();
      if (waiting && !end.signal.aborted) {
        if (await sfu.promoteStandbyMedia(meetingId, PROMOTION_WAIT_MS)) {
          logCallStage(meetingId, 'standby_promoted');
          return waiting;
        }
      }
      stop.abort();
      await sfu.disconnectFromSfuIfMeeting(meetingId);
      await task;
      const failure = waiting ? 'promote_failed' : 'standby_not_up';
      const reason = end.signal.aborted ? 'aborted' : failure;
      const fields = { reason, graceMs: STANDBY_WAIT_MS };
      logCallStage(meetingId, 'standby_fallback', fields, 'warn');
      standby = undefined;
      return undefined;
    }

    /**
     * Enters the room with sound and video. If an earlier attempt is running or has succeeded,
     * returns its connection.
     */
    async function connectMedia(): Promise<SfuConnection> {
      assertAlive();
      if (!connecting && channel.getStatus() === 'syncing') {
        await channel.afterSync();
        assertAlive();
      }
      if (connecting) return connecting;
      if (channel.getStatus() !== 'ready') throw new Error('meeting channel not ready');

      hasAskedForMedia = true;
      const task = joinRoom();
      connecting = task;
      task.catch((error) => {
        connecting = undefined;
        wasShutOut ||= !end.signal.aborted && !hasCode(error, MEDIA_NOT_WANTED);
      });
      return task;
    }

    async function joinRoom(): Promise<SfuConnection> {
      const connection = (await promote()) ?? (await enterWithTicket());
      noteMedia();
      return connection;
    }

    async function enterWithTicket(): Promise<SfuConnection> {
      if (!isAdmitted(channel.getSnapshot()) && !isAdmitted(await channel.sync())) {
        throw new Error('meeting device is not an admitted member');
      }
      assertAlive();
      const held = channel.getTicket();
      const isGood = held && Number(held.expiresAtMs) > channel.serverNow();
      const ticket = isGood ? held : await newTicket();
      if (!ticket) throw new Error('meeting device has no media admission');
      assertAlive();
      return enterRoom(ticket, end.signal);
    }

    const isAdmitted = (snapshot: Snapshot | undefined): boolean =>
      snapshot?.mediaMembers.some(
        ({ device }) => device?.did === self.did && equals(device.deviceId, self.deviceId),
      ) ?? false;

    /**
     * Leaves the meeting and releases everything that belongs to it. Only the channel stays open
     * until `farewell`, the last request to the media server, has settled.
     */
    function dispose(farewell?: Promise<unknown>): Promise<void> {
      disposal ??= tearDown(farewell);
      return disposal;
    }

    async function tearDown(farewell?: Promise<unknown>): Promise<void> {
      end.abort();
      // Sound must stop at once, however long it takes to leave the meeting.
      media.silenceCallAudio(meetingId);
      standby?.stop.abort();
      clearInterval(watchdog);
      for (const codec of codecs.splice(0)) codec.dispose();

      // `disposal` must be set before the channel closes, because closing it calls `dispose` again.
      const closed = Promise.resolve(farewell).finally(() => channel.close());
      await Promise.all([closed, leaveRoom()]);
    }

    async function leaveRoom(): Promise<void> {
      // Leaving the room also cancels a running attempt to connect. Otherwise `connecting` could
      // wait long for the server.
      await sfu.disconnectFromSfuIfMeeting(meetingId);
      await connecting?.catch(logFailure('[meeting] canceled media preparation'));
      await standby?.task;
    }

    return {
      channel,
      dispose,
      startStandby,
      connectMedia,

      /** Takes over a codec, which is then disposed together with the meeting. */
      ownCodec<Codec extends Pick<MeetingEnvelopeCodec, 'dispose'>>(codec: Codec): Codec {
        if (end.signal.aborted) codec.dispose();
        assertAlive();
        codecs.push(codec);
        return codec;
      },
    };
  };
}

function joinOf({ meetingId, self, clientVersion, create }: MeetingRuntimeOptions) {
  const common = { meetingId, ...self, clientVersion };
  return create
    ? {
        ...common,
        mode: JoinMode.JOIN_MODE_CREATE,
        kind: create.kind,
        calleeDid: create.calleeDid ?? '',
        createId: meetingRequestId(),
      }
    : { ...common, mode: JoinMode.JOIN_MODE_ATTEND, createId: new Uint8Array(16) };
}

export const createMeetingRuntime = createMeetingRuntimes({
  createMeetingChannel,
  sfu: sfuConnection,
  selector: sfuSelector,
  media: liveKitClient,
  nowMonotonic,
});
