import { randomUUID } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import {
  ClientFrame,
  Join,
  JoinMode,
  MeetingKind,
  ResultCode,
  ServerFrame,
} from '@/services/wire/gen/signal-v1-meeting';
import { contract } from '../contract.ts';
import { refuseUpgrade } from '../loopback.ts';
import type { createNonces } from '../nonces.ts';
import { keepPulse } from '../pulse.ts';
import { Refusal } from '../refusal.ts';
import type { State } from '../state.ts';
import { type Known, verify } from '../verify.ts';
import { isId, MeetingRefusal } from './commands.ts';
import type { Connection, Frame } from './meeting.ts';
import type { Meetings } from './meetings.ts';

const ADDRESS = /^\/sfu\/v1\/meeting\/([\w-]{22})$/;
const JOIN_SUBPROTOCOL = 'quenda-meeting-join.v1';
const FRAME_LIMIT = 262_144;
const JOIN_WITHIN_MS = 10_000;
const NO_FRAME = ServerFrame.create();

interface Ports {
  state: State;
  known: Known;
  nonces: ReturnType<typeof createNonces>;
  meetings: Meetings;
}

/**
 * The sockets over which devices and meetings talk. A phone sends its signed join with the
 * handshake. A browser can't do that, so it sends the join as the first frame.
 */
export function createControlChannel({ state, known, nonces, meetings }: Ports) {
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: FRAME_LIMIT,
    // Selecting `JOIN_SUBPROTOCOL` tells the client that its request to join was already read from
    // the handshake.
    handleProtocols: (offered, { headers }) =>
      offered.has(JOIN_SUBPROTOCOL) && headers['x-meeting-join'] !== undefined && JOIN_SUBPROTOCOL,
  });

  function checkJoin(join: Join, meetingId: string): void {
    const { grant, nonce, deviceId, did } = verify(
      contract.meetings.join,
      Join.toJSON(join),
      known,
    );
    const identity = Buffer.from(did.slice(7), 'hex').toString('base64');
    const isOwnDevice = state.devices.get(identity, deviceId)?.signerPub === grant.signerPub;
    if (!isOwnDevice) throw new MeetingRefusal(ResultCode.RESULT_CODE_NOT_ELIGIBLE);
    if (join.meetingId !== meetingId || !isComplete(join) || !nonces.use(nonce)) {
      throw new MeetingRefusal(ResultCode.RESULT_CODE_BAD_REQUEST);
    }
  }

  function serve(socket: WebSocket, meetingId: string, joinInHandshake?: string): void {
    let connection: Connection | undefined;
    const impatience = setTimeout(() => socket.close(), JOIN_WITHIN_MS).unref();

    function send(frame: Frame): void {
      socket.send(ServerFrame.encode({ ...NO_FRAME, ...frame }).finish());
    }

    function enter(join: Join): void {
      checkJoin(join, meetingId);
      const device = { did: join.did, deviceId: join.deviceId };
      const entering = { device, send, close: () => socket.close() };
      send(meetings.enter(join, entering));
      connection = entering;
      clearTimeout(impatience);
    }

    function take(bytes: Uint8Array): void {
      const frame = decoded(ClientFrame, bytes);
      const isSingle = Object.values(frame).filter((member) => member !== undefined).length === 1;
      if (!isSingle || Boolean(frame.join) === Boolean(connection)) throw damaged();
      if (frame.join) enter(frame.join);
      else if (frame.ping) {
        const { requestId } = frame.ping;
        send({ pong: { requestId, serverTimeMs: BigInt(known.now()) } });
      } else if (connection) meetings.take(meetingId, connection, frame, bytes);
    }

    /** Runs the work. If it fails, the client is told why, and the connection is closed. */
    function attempt(work: () => void): void {
      try {
        work();
      } catch (error) {
        const code = codeOf(error);
        send({ error: { requestId: new Uint8Array(), code, traceId: randomUUID() } });
        socket.close();
      }
    }

    keepPulse(socket);
    socket
      .on('message', (bytes: Buffer, isBinary) =>
        attempt(() => {
          if (!isBinary) throw damaged();
          take(bytes);
        }),
      )
      .on('error', () => socket.terminate())
      .on('close', () => {
        clearTimeout(impatience);
        if (connection) meetings.leave(meetingId, connection);
      });
    if (joinInHandshake !== undefined) {
      attempt(() => enter(decoded(Join, Buffer.from(joinInHandshake, 'base64url'))));
    }
  }

  return {
    upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      const [, meetingId] = ADDRESS.exec(request.url ?? '') ?? [];
      if (!meetingId) {
        refuseUpgrade(stream, '404 Not Found');
        return;
      }
      sockets.handleUpgrade(request, stream, head, (socket) =>
        serve(socket, meetingId, request.headers['x-meeting-join']?.toString()),
      );
    },

    cutOff(): void {
      for (const socket of sockets.clients) socket.terminate();
    },
  };
}

const damaged = () => new MeetingRefusal(ResultCode.RESULT_CODE_BAD_REQUEST);

function decoded<T>(codec: { decode(bytes: Uint8Array): T }, bytes: Uint8Array): T {
  try {
    return codec.decode(bytes);
  } catch {
    throw damaged();
  }
}

/** Whether a join has exactly the fields that its kind needs. Nobody can call themselves. */
function isComplete({ mode, kind, calleeDid, createId, did }: Join): boolean {
  const creates = mode === JoinMode.JOIN_MODE_CREATE;
  const calls = kind === MeetingKind.MEETING_KIND_ONE_TO_ONE;
  return (
    creates === kind > 0 &&
    calls === calleeDid.length > 0 &&
    calleeDid !== did &&
    isId(createId) === creates
  );
}

function codeOf(error: unknown): ResultCode {
  if (error instanceof MeetingRefusal) return error.code;
  if (error instanceof Refusal) {
    return error.status === 400
      ? ResultCode.RESULT_CODE_BAD_REQUEST
      : ResultCode.RESULT_CODE_NOT_ELIGIBLE;
  }
  console.error('[local network] a control channel failed:', error);
  return ResultCode.RESULT_CODE_UPSTREAM;
}
