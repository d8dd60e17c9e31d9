/** A device that takes part in meetings, with only what tests need. */

import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { WebSocket } from 'ws';
import { openSocket } from '@/platform/calls/websocket';
import { signPayload } from '@/services/crypto/account-keys';
import {
  ClientFrame,
  Join,
  JoinMode,
  type MediaTicket,
  MeetingKind,
  ResultCode,
  ServerFrame,
  type Signal,
  SignalType,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { LocalNetwork } from '../network.ts';
import type { TestPhone } from '../test-phone.ts';

export type Phone = Pick<TestPhone, 'didText' | 'device' | 'grant' | 'signer'>;
type Bytes = Uint8Array;
type Answer = NonNullable<ServerFrame['result']>;

export const newMeetingId = () => randomBytes(16).toString('base64url');

const text = (value: string) => Buffer.from(value);
const measured = (value: string) =>
  Buffer.concat([Buffer.of(0, 0, 0, value.length), Buffer.from(value)]);

/** Makes a signed join. `changes` are applied after signing, so the signature no longer fits. */
export function signedJoin(
  phone: Phone,
  meetingId: string,
  { callee, group, now = Date.now() }: { callee?: Phone; group?: boolean; now?: number } = {},
  changes: Partial<Join> = {},
): Join {
  const creates = Boolean(callee ?? group);
  const join = Join.create({
    meetingId,
    did: phone.didText,
    deviceId: Buffer.from(phone.device.deviceId, 'base64'),
    mode: creates ? JoinMode.JOIN_MODE_CREATE : JoinMode.JOIN_MODE_ATTEND,
    kind: callee ? MeetingKind.MEETING_KIND_ONE_TO_ONE : group ? MeetingKind.MEETING_KIND_GROUP : 0,
    calleeDid: callee?.didText ?? '',
    createId: creates ? randomBytes(16) : new Uint8Array(16),
    nonce: randomBytes(16),
    ts: BigInt(now),
    clientVersion: group ? '0.6.0' : '0.6.1',
    grant: {
      signerPub: Buffer.from(phone.grant.signerPub, 'base64'),
      did: Buffer.from(phone.grant.did, 'base64'),
      sigAcctIk: Buffer.from(phone.grant.sigAcctIk, 'base64'),
    },
  });
  const time = Buffer.alloc(8);
  time.writeBigInt64BE(join.ts);
  const signed = Buffer.concat([
    text('quenda:sfu-meeting-join:v1'),
    text(meetingId),
    text(join.did),
    join.deviceId,
    Buffer.of(join.mode, join.kind),
    measured(join.calleeDid),
    join.createId,
    join.nonce,
    time,
    measured(join.clientVersion),
  ]);
  return { ...join, sigSigner: signPayload(phone.signer, signed), ...changes };
}

/** Opens the control channel of a meeting. If a join is given, it is sent with the handshake. */
export async function openChannel({ config }: LocalNetwork, meetingId: string, join?: Join) {
  const [sfu] = config.SFU_STATIC_CANDIDATES;
  const address = `${sfu?.apiUrl.replace('http', 'ws')}/meeting/${meetingId}`;
  const header = join && Buffer.from(Join.encode(join).finish()).toString('base64url');
  const socket = openSocket(
    address,
    header ? { protocols: ['quenda-meeting-join.v1'], headers: { 'X-Meeting-Join': header } } : {},
  );
  const frames: ServerFrame[] = [];
  const waiting = new Set<() => void>();
  const wake = () => {
    for (const look of [...waiting]) look();
  };
  socket.onclose = wake;
  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    frames.push(ServerFrame.decode(new Uint8Array(data)));
    wake();
  };
  await new Promise((resolve, reject) => {
    socket.onopen = resolve;
    socket.onerror = (event) => reject(new Error('message' in event ? `${event.message}` : ''));
  });

  return {
    frames,
    close: () => socket.close(),
    send: (frame: Partial<ClientFrame> | Bytes | string) =>
      socket.send(
        typeof frame === 'string' || frame instanceof Uint8Array
          ? frame
          : ClientFrame.encode(ClientFrame.create(frame)).finish(),
      ),
    /**
     * Resolves with the first value that `pick` returns for a frame, including frames that have
     * already arrived. Resolves with nothing if the channel closes first.
     */
    see: <T>(pick: (frame: ServerFrame) => T | undefined) =>
      new Promise<T | undefined>((resolve) => {
        const look = () => {
          const found = frames.map(pick).find((value) => value !== undefined);
          if (found === undefined && socket.readyState !== WebSocket.CLOSED) return;
          waiting.delete(look);
          resolve(found);
        };
        waiting.add(look);
        look();
      }),
  };
}

export type TestDevice = Awaited<ReturnType<typeof joinMeeting>>;

/**
 * Joins a meeting, or fails with the code of the server's refusal. Returns functions that send
 * requests to the meeting's server.
 */
export async function joinMeeting(network: LocalNetwork, phone: Phone, join: Join) {
  const channel = await openChannel(network, join.meetingId, join);
  const first = await channel.see(({ joinAck, error }) => joinAck ?? error);
  if (!first || 'code' in first) throw new Error(first && ResultCode[first.code]);
  const { instanceId } = first.snapshot ?? { instanceId: new Uint8Array() };
  const operation = () => ({ instanceId, requestId: randomBytes(16) });

  async function ask(frame: Partial<ClientFrame>): Promise<Answer & { said: string }> {
    const { signal, ctrl, leave, startInvite, refreshTicket } = frame;
    const asked = signal ?? ctrl ?? leave ?? startInvite ?? refreshTicket;
    const requestId = asked?.operation?.requestId ?? new Uint8Array();
    const seen = channel.frames.length;
    channel.send(frame);
    const answer = await channel.see((frame) =>
      channel.frames.indexOf(frame) >= seen &&
      frame.result &&
      Buffer.compare(frame.result.requestId, requestId) === 0
        ? frame.result
        : undefined,
    );
    if (!answer) throw new Error('no answer');
    return { ...answer, said: ResultCode[answer.code].replace('RESULT_CODE_', '') };
  }

  const snapshot = (): Snapshot | undefined =>
    channel.frames.map(({ state, joinAck }) => (state ?? joinAck)?.snapshot).findLast(Boolean);

  return {
    ...channel,
    phone,
    ask,
    operation,
    ticket: first.ticket,
    snapshot,
    invite: (guest: Phone) =>
      ask({
        startInvite: {
          operation: operation(),
          inviteId: randomBytes(16),
          inviteeDids: [guest.didText],
        },
      }),
    signal: (type: keyof typeof SignalType, to: Phone, more: Partial<Signal> = {}) =>
      ask({
        signal: {
          operation: operation(),
          type: SignalType[type],
          inviteId: snapshot()?.invitations[0]?.inviteId ?? new Uint8Array(),
          clickedAtMs: snapshot()?.invitations[0]?.startedAtMs ?? 0n,
          envelopes: [
            { to: { did: to.didText, deviceId: new Uint8Array() }, payload: text('sealed') },
          ],
          ...more,
        },
      }),
    control: (action: number, target?: Phone) =>
      ask({ ctrl: { operation: operation(), action, targetDid: target?.didText ?? '' } }),
    leave: () => ask({ leave: { operation: operation() } }),
    newTicket: () => ask({ refreshTicket: { operation: operation() } }),
  };
}

/** Enters the room until the returned socket is closed. Fails if the ticket is refused. */
export async function enterRoom(ticket: MediaTicket | undefined): Promise<WebSocket> {
  const socket = new WebSocket(`${ticket?.wsUrl}/rtc/v1?access_token=${ticket?.jwt}`);
  await once(socket, 'open');
  return socket;
}
