/**
 * A device's connection to the media server, for one meeting. It reports who takes part, and
 * carries signals between the participants' devices, such as "ringing" and "hang up".
 *
 *   idle → joining → ready ⇄ syncing
 *             ⇅        ⇅ lost
 *            reconnecting → closed: after 20 s, unless sound and video are still connected
 *
 * Every state leads to "closed" if the meeting is over, if the server is the wrong one, breaks the
 * protocol or refuses the join, and after `close`. A closed channel can't be opened again.
 */

import { equals } from 'uint8arrays/equals';
import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { createDeferred, type Deferred } from '@/lib/deferred';
import { logFailure } from '@/lib/errors';
import { createListeners } from '@/lib/listeners';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { appState } from '@/platform/app-state';
import { watchServer } from '@/platform/calls/server-watch';
import { openSocket } from '@/platform/calls/websocket';
import { meetingServer } from '@/services/call/signals/meeting-answers';
import { beginCallStep, measureCallStep } from '@/services/call-media/call-step-timing';
import { CALL_HEARTBEAT_MS, CALL_LOSS_TIMEOUT_MS } from '@/services/call-media/network-health';
import { MEETING_CAPACITY } from '@/services/conference/meeting-limits';
import {
  type ClientFrame,
  Join,
  JoinMode,
  type MediaTicket,
  MeetingKind,
  MeetingState,
  type Operation,
  ResultCode,
  type ServerFrame,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { MeetingChannelError } from './meeting-error';
import {
  copyServerFrame,
  copySnapshot,
  decodeServerFrame,
  encodeClientFrame,
  isTerminalSnapshot,
} from './meeting-frames';
import {
  MEETING_JOIN_HEADER,
  MEETING_JOIN_SUBPROTOCOL,
  meetingChannelUrl,
  meetingJoinHeaderValue,
  meetingRequestId,
  type SignJoin,
} from './meeting-join';
import { createMeetingRequests, REQUEST_TIMEOUT_MS } from './meeting-requests';
import { createRoundTripTimes } from './round-trip-times';

const RECONNECT_DELAY_MS = 500;
/**
 * More than a meeting can have, even if several people join at once. A false server could name
 * thousands, or others with each message, and drawing them would freeze the app.
 */
const MAX_MEMBERS = 3 * MEETING_CAPACITY;
/** If the server hasn't answered for this long, the connection counts as lost. */
const IDLE_MS = 2 * CALL_HEARTBEAT_MS;

export type MeetingChannelStatus =
  'idle' | 'joining' | 'reconnecting' | 'ready' | 'syncing' | 'closed';

export interface MeetingChannelOptions {
  apiUrl: string;
  /** The request to join, without its nonce, time and signature, which are new for each attempt. */
  join: Pick<Join, 'meetingId' | 'did' | 'deviceId' | 'mode' | 'clientVersion'> & Partial<Join>;
  signJoin: SignJoin;
  /**
   * Whether sound and video are still connected. In that case the channel keeps trying to
   * reconnect.
   */
  mediaAlive?(): boolean;
}

interface MeetingChannelPorts {
  openSocket: typeof openSocket;
  watchServer: typeof watchServer;
  appState: Pick<typeof appState, 'subscribe'>;
  /** The media server of a meeting that this identity is in. Undefined for other meetings. */
  meetingServer(meetingId: string): Promise<string | undefined>;
  /**
   * The device's clock, without the correction of `serverTimeNow`. It also runs while the app is
   * suspended.
   */
  now(): number;
  serverTimeNow(): number;
  nowMonotonic(): number;
}

export type MeetingChannel = ReturnType<ReturnType<typeof createMeetingChannels>>;

export function createMeetingChannels(ports: MeetingChannelPorts) {
  const { openSocket, appState, now, serverTimeNow, nowMonotonic } = ports;

  /** Creates a channel without opening it. Fails if the address is invalid. */
  return function createMeetingChannel({
    apiUrl,
    join: template,
    signJoin,
    mediaAlive = () => false,
  }: MeetingChannelOptions) {
    const join = Join.fromPartial(template);
    const { meetingId } = join;
    const address = meetingChannelUrl(apiUrl, meetingId);
    const server = ports.watchServer(address);
    const frames = createListeners<[frame: ServerFrame]>('[meeting] event consumer failed');
    const statuses = createListeners<[status: MeetingChannelStatus]>(
      '[meeting] status consumer failed',
    );
    const roundTrips = createRoundTripTimes(meetingId);

    let status: MeetingChannelStatus = 'idle';
    /** The number of the current attempt to connect. Events of older attempts are ignored. */
    let attempt = 0;
    let isClosed = false;
    /**
     * Whether this channel was ever connected. If so, the server may have created the meeting
     * already, so later joins don't ask for a new one.
     */
    let hasReachedServer = false;
    let socket: WebSocket | undefined;
    let snapshot: Snapshot | undefined;
    let ticket: MediaTicket | undefined;
    /** Settled once the server has accepted this device, or the channel has closed. */
    let opening: Deferred<Snapshot> | undefined;
    /** The server's clock minus this device's. Undefined until the server has sent its time. */
    let offsetMs: number | undefined;
    let lastPongAt = 0;
    let lastTickAt = 0;
    let lossAt: number | undefined;
    let joinTimer: Timer;
    let heartbeat: Timer;
    let reconnectTimer: Timer;
    let recoveryTimer: Timer;
    let endWatch: (() => void) | undefined;
    let endStep: ReturnType<typeof beginCallStep> | undefined;

    const requests = createMeetingRequests({
      send: (bytes) => socket?.send(bytes as Uint8Array<ArrayBuffer>),
      lose: (reason) => lose(attempt, reason),
    });

    const isCurrent = (which: number): boolean => which === attempt && !isClosed;
    const getStatus = (): MeetingChannelStatus => status;
    const serverNow = (): number => (offsetMs === undefined ? serverTimeNow() : now() + offsetMs);
    const isJoining = (): boolean => status === 'joining' || status === 'reconnecting';
    const isExpired = (): boolean =>
      lossAt !== undefined && !mediaAlive() && now() - lossAt >= CALL_LOSS_TIMEOUT_MS;

    function setStatus(next: MeetingChannelStatus): void {
      status = next;
      statuses.tell(next);
    }

    // The functions from here to `knock` connect to the server.

    function open(): Promise<Snapshot> {
      if (isClosed) return Promise.reject(closedError());
      endWatch ??= appState.subscribe((state) => state === 'active' && resume());
      if (status === 'syncing') return openAfterSync();
      if (status === 'ready' && snapshot) return Promise.resolve(copySnapshot(snapshot));
      opening ??= createDeferred();
      const { promise } = opening;
      if (status === 'idle') connect();
      return promise;
    }

    async function openAfterSync(): Promise<Snapshot> {
      await afterSync();
      if (status !== 'syncing') return open();
      throw new MeetingChannelError('DISCONNECTED', 'meeting snapshot sync in progress');
    }

    function connect(): void {
      attempt += 1;
      const which = attempt;
      setStatus(hasReachedServer ? 'reconnecting' : 'joining');
      if (!isCurrent(which)) return;
      joinTimer = setTimeout(() => lose(which, 'join timeout'), REQUEST_TIMEOUT_MS);
      knock(which).catch((error) => {
        logFailure('[meeting] Join preparation failed')(error);
        if (!isCurrent(which)) return;
        close(new MeetingChannelError('PROTOCOL', 'Join preparation failed'));
      });
    }

    /**
     * Fails if one of the user's devices has joined this meeting at another server. A false server
     * could otherwise use this device's signed join at the true one, because the join doesn't name
     * its server.
     */
    async function checkServer(): Promise<void> {
      if (join.mode === JoinMode.JOIN_MODE_CREATE) return;
      const trueServer = await ports.meetingServer(meetingId);
      if (!trueServer || meetingChannelUrl(trueServer, meetingId) === address) return;
      pushLog('call', 'warn', 'false meeting server', { ctx: { mid: callTag(meetingId) } });
      throw new Error('this meeting is held at another server');
    }

    async function knock(which: number): Promise<void> {
      await checkServer();
      if (await server.isAway()) lose(which, 'the server is away');
      if (!isCurrent(which)) return;
      // A false server could name a time in years, and use the join signed for it until then. So
      // the time is never later than the one that this device knows without the meeting's server.
      const signedAt = Math.min(serverNow(), serverTimeNow());
      const unsigned: Join = {
        ...join,
        ...(hasReachedServer && ATTEND),
        nonce: meetingRequestId(),
        ts: BigInt(Math.trunc(signedAt)),
      };
      const fields = { attempt: which, mode: JoinMode[unsigned.mode] };
      const signed = await measureCallStep(
        meetingId,
        'control_join_sign',
        () => signJoin(unsigned),
        fields,
      );
      if (!isCurrent(which)) return;

      endStep = beginCallStep(meetingId, 'control_websocket', { attempt: which });
      const opened = openSocket(address, {
        protocols: [MEETING_JOIN_SUBPROTOCOL],
        headers: { [MEETING_JOIN_HEADER]: meetingJoinHeaderValue(signed) },
      });
      socket = opened;
      opened.onerror = () => lose(which, 'socket error');
      opened.onclose = () => lose(which, 'socket closed');
      opened.onmessage = ({ data }) => {
        if (isCurrent(which)) take(data);
      };
      opened.onopen = () => {
        if (!isCurrent(which)) return;
        endStep?.('done');
        // If the server has chosen this protocol, the handshake has already brought it the request
        // to join.
        const inHandshake = opened.protocol === MEETING_JOIN_SUBPROTOCOL;
        const more = inHandshake ? { inHandshake } : {};
        endStep = beginCallStep(meetingId, 'control_join_ack', { ...fields, ...more });
        hasReachedServer = true;
        server.noteReached();
        if (inHandshake) return;
        try {
          opened.send(encodeClientFrame({ join: signed }) as Uint8Array<ArrayBuffer>);
        } catch (error) {
          logFailure('[meeting] Join send failed')(error);
          lose(which, 'join send failed');
        }
      };
    }

    // The functions from here to `applySnapshot` handle what the server sends.

    function take(data: unknown): void {
      try {
        receive(decodeServerFrame(data));
      } catch (error) {
        logFailure('[meeting] protocol frame rejected')(error);
        close(new MeetingChannelError('PROTOCOL', 'invalid meeting frame'));
      }
    }

    function receive(frame: ServerFrame): void {
      const { joinAck, error } = frame;
      if (joinAck) {
        if (isJoining()) enter(frame, joinAck);
      } else if (error) {
        const { code, traceId, requestId } = error;
        const text = `meeting error code=${code} trace=${traceId}`;
        console.warn('[meeting]', text);
        const refusal = new MeetingChannelError(code, text);
        requests.refuse(requestId, refusal);
        if (isJoining()) close(refusal);
      } else {
        if (!snapshot || isJoining()) throw new Error('event before JoinAck');
        if (!apply(frame, snapshot)) return;
        frames.tell(frame);
        if (isTerminalSnapshot(snapshot)) close();
      }
    }

    function enter(frame: ServerFrame, joinAck: NonNullable<ServerFrame['joinAck']>): void {
      const serverTimeMs = Number(joinAck.serverTimeMs);
      if (serverTimeMs <= 0 || !Number.isSafeInteger(serverTimeMs)) {
        throw new Error('invalid server time');
      }
      const next = joinAck.snapshot;
      if (!next || !applySnapshot(next)) throw new Error('invalid JoinAck snapshot');
      const isOver = isTerminalSnapshot(next);
      const creates = join.mode === JoinMode.JOIN_MODE_CREATE;
      if (creates && !isOver && !equals(next.createId, join.createId)) {
        throw new Error('CREATE reconciliation mismatch');
      }

      endStep?.('done');
      clearTimeout(joinTimer);
      clearTimeout(recoveryTimer);
      offsetMs = serverTimeMs - now();
      ticket = isOver ? undefined : joinAck.ticket;
      lossAt = undefined;
      frames.tell(frame);
      if (isClosed) return;
      setStatus('ready');
      if (isClosed) return;
      opening?.resolve(copySnapshot(next));
      opening = undefined;
      if (isOver) {
        close();
        return;
      }
      lastPongAt = now();
      lastTickAt = nowMonotonic();
      heartbeat = setInterval(beat, CALL_HEARTBEAT_MS);
    }

    /**
     * Applies what the server has sent. Returns false if that is outdated, or an event or result
     * from another meeting with the same id. Fails on a snapshot of another meeting.
     */
    function apply(frame: ServerFrame, held: Snapshot): boolean {
      const { state, result, signal, peer, pong } = frame;
      if (state) {
        if (!state.snapshot) throw new Error('missing state snapshot');
        if (!applySnapshot(state.snapshot)) return false;
        requests.answer(state.requestId, frame);
      } else if (pong) {
        if (!requests.has(pong.requestId)) return false;
        lastPongAt = now();
        offsetMs = Number(pong.serverTimeMs) - lastPongAt;
        requests.answer(pong.requestId, frame);
      } else if (result) {
        const isExpected = requests.has(result.requestId);
        if (!isExpected || !equals(result.instanceId, held.instanceId)) return false;
        // The ticket is dropped, because it is older than the current snapshot, which may have
        // changed this device's rights.
        if (result.stateVersion < held.stateVersion) result.ticket = undefined;
        else if (result.code === ResultCode.RESULT_CODE_OK) ticket = result.ticket ?? ticket;
        requests.answer(result.requestId, frame);
      } else {
        const event = signal ?? peer;
        return (
          event !== undefined &&
          equals(event.instanceId, held.instanceId) &&
          event.stateVersion >= held.stateVersion
        );
      }
      return true;
    }

    /**
     * Takes over the server's description of the meeting. Returns false if it is older than the
     * current one. Fails if it is invalid.
     */
    function applySnapshot(next: Snapshot): boolean {
      const isMissing = next.state === MeetingState.MEETING_STATE_NOT_FOUND;
      if (next.meetingId !== meetingId) throw new Error('snapshot meeting mismatch');
      if (!STATES.includes(next.state)) throw new Error('invalid meeting state');
      if (next.mediaMembers.length > MAX_MEMBERS) throw new Error('too many members');
      if (!isMissing && (next.instanceId.length !== 16 || next.stateVersion < 1n)) {
        throw new Error('invalid snapshot');
      }
      if (snapshot) {
        if (isTerminalSnapshot(snapshot)) return false;
        if (!isMissing) {
          if (!equals(next.instanceId, snapshot.instanceId)) {
            throw new Error('meeting instance replaced');
          }
          if (next.stateVersion < snapshot.stateVersion) return false;
        }
        if (next.stateVersion > snapshot.stateVersion) ticket = undefined;
      }
      // While nobody has answered a call, some servers send an empty device instead of none.
      if (!next.answeredBy?.did) next.answeredBy = undefined;
      snapshot = copySnapshot(next);
      if (isTerminalSnapshot(next)) ticket = undefined;
      return true;
    }

    // The functions from here to `beat` send requests to the server.

    async function request(command: Partial<ClientFrame>): Promise<ServerFrame> {
      if (status !== 'ready' || !snapshot) {
        throw new MeetingChannelError('DISCONNECTED', 'synchronize before meeting commands');
      }
      return requests.ask(command, snapshot.instanceId);
    }

    async function sync(): Promise<Snapshot> {
      const wasReady = status === 'ready';
      const asked = request({ sync: { requestId: meetingRequestId() } });
      if (wasReady && getStatus() === 'ready') setStatus('syncing');
      try {
        const { state } = await asked;
        if (state?.snapshot) return copySnapshot(state.snapshot);
        throw new MeetingChannelError('PROTOCOL', 'missing sync snapshot');
      } finally {
        if (wasReady && getStatus() === 'syncing') setStatus('ready');
      }
    }

    function afterSync(): Promise<void> {
      if (status !== 'syncing') return Promise.resolve();
      return new Promise((resolve) => {
        const timer = setTimeout(end, REQUEST_TIMEOUT_MS);
        const unsubscribe = statuses.add((next) => next !== 'syncing' && end());
        function end() {
          clearTimeout(timer);
          unsubscribe();
          resolve();
        }
      });
    }

    function beat(): void {
      const tickAt = nowMonotonic();
      const sinceTickMs = Math.round(tickAt - lastTickAt);
      const sincePongMs = now() - lastPongAt;
      lastTickAt = tickAt;
      // If the app was suspended, the connection isn't given up yet, because the server's answer
      // may still be waiting to be read.
      const hasPaused = sinceTickMs > 2 * CALL_HEARTBEAT_MS;
      if (sincePongMs > IDLE_MS && !hasPaused) {
        const times = { sincePongMs, sinceTickMs, periodMs: CALL_HEARTBEAT_MS };
        const ctx = { mid: callTag(meetingId), ...times, status };
        pushLog('call', 'warn', 'heartbeat-timeout', { ctx });
        lose(attempt, 'heartbeat timeout');
      } else if (status === 'ready') {
        request({ ping: { requestId: meetingRequestId() } }).then(
          () => roundTrips.add(nowMonotonic() - tickAt),
          ({ code }) => console.warn('[meeting] heartbeat failed', code),
        );
      }
    }

    // The functions from here to `resume` handle a lost connection, reconnect, and close the
    // channel.

    function lose(which: number, reason: string): void {
      if (!isCurrent(which)) return;
      console.warn('[meeting] connection lost', reason);
      endStep?.('failed', { reason });
      disconnect();
      ticket = undefined;
      requests.refuseAll(
        new MeetingChannelError('DISCONNECTED', 'meeting result unknown; reconcile snapshot'),
      );
      if (lossAt === undefined) {
        lossAt = lastPongAt || now();
        armRecoveryDeadline();
      }
      if (isExpired()) {
        close(expiredError());
        return;
      }
      setStatus('reconnecting');
      if (!isClosed) reconnectTimer = setTimeout(connect, RECONNECT_DELAY_MS);
    }

    function armRecoveryDeadline(): void {
      clearTimeout(recoveryTimer);
      const leftMs = (lossAt ?? now()) + CALL_LOSS_TIMEOUT_MS - now();
      recoveryTimer = setTimeout(
        () => {
          if (!mediaAlive()) {
            close(expiredError());
            return;
          }
          lossAt = now();
          armRecoveryDeadline();
        },
        Math.max(1, leftMs),
      );
    }

    function disconnect(): void {
      attempt += 1;
      clearTimeout(joinTimer);
      clearInterval(heartbeat);
      const closing = socket;
      socket = undefined;
      if (!closing) return;
      closing.onopen = closing.onmessage = closing.onerror = closing.onclose = null;
      try {
        closing.close();
      } catch (error) {
        logFailure('[meeting] socket close failed')(error);
      }
    }

    function close(error: MeetingChannelError = closedError()): void {
      if (isClosed) return;
      endStep?.(error.code === 'CLOSED' ? 'canceled' : 'failed', { code: String(error.code) });
      endWatch?.();
      isClosed = true;
      clearTimeout(reconnectTimer);
      clearTimeout(recoveryTimer);
      disconnect();
      ticket = undefined;
      requests.forgetOperations();
      roundTrips.summarize();
      requests.refuseAll(error);
      opening?.reject(error);
      opening = undefined;
      setStatus('closed');
    }

    /**
     * Checks the connection when the app returns to the foreground, because timers didn't run while
     * it was suspended.
     */
    function resume(): void {
      if (isExpired()) {
        const text = 'meeting recovery expired during suspension';
        close(new MeetingChannelError('TIMEOUT', text));
      } else if (status === 'ready') {
        sync().catch(logFailure('[meeting] foreground snapshot sync failed'));
      }
    }

    return {
      /** Resolves once the server has accepted this device, even if that takes several attempts. */
      open,
      close,
      getStatus,
      getSnapshot: (): Snapshot | undefined => snapshot && copySnapshot(snapshot),
      /**
       * The ticket for the media room, even an expired one. Undefined if this device has none, or
       * if the meeting may have changed since the ticket was sent.
       */
      getTicket: (): MediaTicket | undefined =>
        status === 'ready' && ticket ? { ...ticket } : undefined,
      dropTicket(): void {
        ticket = undefined;
      },
      /** The time by the media server's clock. */
      serverNow,
      /** When the server last answered, by the server's clock. */
      lastHeardAt: (): number => serverNow() - (now() - lastPongAt),
      /** Each listener gets its own copy of the frame, so that it may change it. */
      subscribe: (listener: (frame: ServerFrame) => void) =>
        frames.add((frame) => listener(copyServerFrame(frame))),
      /** The listener is also called when the same status is set again. */
      subscribeStatus: statuses.add,

      /** Creates the id of a new request. */
      operation(): Operation {
        if (!snapshot || isTerminalSnapshot(snapshot)) {
          throw new MeetingChannelError('CLOSED', 'meeting is not active');
        }
        return { instanceId: snapshot.instanceId.slice(), requestId: meetingRequestId() };
      },

      /**
       * Sends a request to the media server. After a failure, `isOutcomeUncertain` tells whether
       * the server may have carried it out anyway.
       */
      request,
      /** Fetches a fresh snapshot. Other requests fail until it has arrived. */
      sync,
      afterSync,
    };
  };
}

type Timer = ReturnType<typeof setTimeout> | undefined;

const ATTEND = {
  mode: JoinMode.JOIN_MODE_ATTEND,
  kind: MeetingKind.MEETING_KIND_UNSPECIFIED,
  calleeDid: '',
  createId: new Uint8Array(16),
};

const STATES: readonly MeetingState[] = [
  MeetingState.MEETING_STATE_RINGING,
  MeetingState.MEETING_STATE_ACTIVE,
  MeetingState.MEETING_STATE_ENDED,
  MeetingState.MEETING_STATE_NOT_FOUND,
];

const closedError = () => new MeetingChannelError('CLOSED', 'meeting channel closed');

const expiredError = () => new MeetingChannelError('TIMEOUT', 'meeting recovery expired');

export const createMeetingChannel = createMeetingChannels({
  openSocket,
  watchServer,
  appState,
  meetingServer,
  now: () => Date.now(),
  serverTimeNow,
  nowMonotonic,
});
