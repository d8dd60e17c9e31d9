import { messageOf } from '@/lib/errors';
import { decodeMeetingId, encodeMeetingId } from '@/services/crypto';
import { CallTerminal, InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { messageKind } from '@/services/wire/message-kinds';
import {
  CALL_GROUP_MSG_TYPE,
  CALL_MSG_TYPE,
  type CallMessageType,
} from '@/services/wire/message-types';
import {
  bytes,
  explicit,
  optional,
  type RecordOf,
  recordCodec,
  text,
  uint,
} from '@/services/wire/record-codec';
import { Reader } from '@/services/wire/wire-io';

export const CALL_KIND_BY_TYPE = {
  [CALL_MSG_TYPE.INVITE_AUDIO]: 'call.invite',
  [CALL_MSG_TYPE.INVITE_VIDEO]: 'call.invite',
  [CALL_MSG_TYPE.RINGING]: 'call.ringing',
  [CALL_MSG_TYPE.ACCEPT]: 'call.accept',
  [CALL_MSG_TYPE.REJECT]: 'call.reject',
  [CALL_MSG_TYPE.BUSY]: 'call.busy',
  [CALL_MSG_TYPE.CANCEL]: 'call.cancel',
  [CALL_MSG_TYPE.HANGUP]: 'call.hangup',
  [CALL_MSG_TYPE.MISSED]: 'call.missed',
  [CALL_GROUP_MSG_TYPE.GROUP_INVITE_AUDIO]: 'call.group_invite',
  [CALL_GROUP_MSG_TYPE.GROUP_INVITE_VIDEO]: 'call.group_invite',
  [CALL_GROUP_MSG_TYPE.GROUP_REKEY]: 'call.group_rekey',
  [CALL_GROUP_MSG_TYPE.GROUP_CTRL]: 'call.group_ctrl',
} as const satisfies Record<CallMessageType, string>;

export type CallKind = (typeof CALL_KIND_BY_TYPE)[CallMessageType];

/** What the host or a member can ask for during a meeting. `ctrlKind` has one of these numbers. */
export const MEETING_CTRL_KIND = {
  LEAVE: 1,
  MUTE: 2,
  UNMUTE: 3,
  REMOVE: 4,
  HAND: 5,
  INVITE: 6,
  KEYREQ: 7,
} as const;

/**
 * The numbers of the fields in an encoded call signal. Other devices read them, so a number must
 * never change its meaning.
 */
export const CALL_SIGNAL_TAG = {
  MEETING_ID: 1,
  TS: 2,
  SFU_WS_URL: 3,
  SFU_PEER_ID: 4,
  MMS: 5,
  GENERATION: 6,
  TTL_MS: 7,
  DEVICE_ID: 8,
  DURATION_MS: 9,
  REASON: 10,
  CTRL_KIND: 16,
  CTRL_TARGET: 17,
  CTRL_FLAG: 18,
  HOST_DID: 20,
  GROUP_ID: 21,
  INSTANCE_ID: 22,
  REQUEST_ID: 23,
  CHANNEL_TYPE: 24,
  SFU_API_URL: 25,
  INVITE_WINDOW: 26,
} as const;

const MEETING_ID_BYTES = 16;

/** The longest signal that is read. Invites, the longest ones of this app, have some 500 bytes. */
const MOST_BYTES = 4096;

/**
 * The length of the meeting's id in the record of an ended call, where the id is text. In signals
 * it has 16 bytes.
 */
const MEETING_ID_TEXT_BYTES = 22;

type CallMedia = 'audio' | 'video';

const wireSignal = recordCodec({
  meetingId: explicit(bytes(CALL_SIGNAL_TAG.MEETING_ID)),
  /** The time of the signal, as server time in milliseconds. */
  ts: uint(CALL_SIGNAL_TAG.TS),
  sfuWsUrl: optional(text(CALL_SIGNAL_TAG.SFU_WS_URL)),
  sfuPeerId: optional(text(CALL_SIGNAL_TAG.SFU_PEER_ID)),
  /** The secret from which the keys for the meeting's sound and video are derived. */
  mms: optional(bytes(CALL_SIGNAL_TAG.MMS)),
  /** The number of the secret in `mms`, which grows with each new one. */
  generation: optional(uint(CALL_SIGNAL_TAG.GENERATION)),
  /** How long after `ts` an invite can be accepted. */
  ttlMs: optional(uint(CALL_SIGNAL_TAG.TTL_MS)),
  deviceId: optional(bytes(CALL_SIGNAL_TAG.DEVICE_ID)),
  durationMs: optional(uint(CALL_SIGNAL_TAG.DURATION_MS)),
  reason: optional(text(CALL_SIGNAL_TAG.REASON)),
  ctrlKind: optional(uint(CALL_SIGNAL_TAG.CTRL_KIND)),
  ctrlTarget: optional(bytes(CALL_SIGNAL_TAG.CTRL_TARGET)),
  ctrlFlag: optional(uint(CALL_SIGNAL_TAG.CTRL_FLAG)),
  hostDid: optional(bytes(CALL_SIGNAL_TAG.HOST_DID)),
  groupId: optional(text(CALL_SIGNAL_TAG.GROUP_ID)),
  instanceId: explicit(bytes(CALL_SIGNAL_TAG.INSTANCE_ID)),
  requestId: explicit(bytes(CALL_SIGNAL_TAG.REQUEST_ID)),
  channelType: explicit(uint(CALL_SIGNAL_TAG.CHANNEL_TYPE)),
  sfuApiUrl: optional(text(CALL_SIGNAL_TAG.SFU_API_URL)),
  inviteWindow: explicit(bytes(CALL_SIGNAL_TAG.INVITE_WINDOW)),
});

export interface CallSignalBody
  extends Omit<RecordOf<typeof wireSignal>, 'meetingId' | 'inviteWindow'> {
  /** The meeting's id in base64url. Only encoded signals have it as bytes. */
  meetingId: string;
  inviteWindow?: InviteWindow;
}

export interface CallSignal {
  type: CallKind;
  /** Only invites have a media type. */
  mediaType?: CallMedia;
  /**
   * The signal's content. Only the signal that ends a call may have a `terminal`, which tells how
   * the call went.
   */
  signal: CallSignalBody & { terminal?: CallTerminal };
}

export const isCallMessageType = (type: number): boolean => messageKind(type).handler === 'calls';

/** Whether a message type belongs to calls, group meetings included. */
export const isAnyCallMessageType = (type: number): type is CallMessageType =>
  type in CALL_KIND_BY_TYPE;

export const callTypeOf = (type: number): CallKind | undefined =>
  isAnyCallMessageType(type) ? CALL_KIND_BY_TYPE[type] : undefined;

export const mediaTypeOf = (type: number): CallMedia | undefined => messageKind(type).invitesTo;

/**
 * The message type of a call signal. Invites need `mediaType`, since audio and video have their own
 * types.
 */
export function messageTypeFor(kind: CallKind, mediaType?: CallMedia): number | undefined {
  const types = Object.keys(CALL_KIND_BY_TYPE)
    .map(Number)
    .filter((type) => callTypeOf(type) === kind);
  if (types.length > 1 && !mediaType) {
    throw new Error(
      `[call-signal] ${kind} 必须指定 mediaType —— 它决定 message_type(${types.join('/')})`,
    );
  }
  return types.find((type) => mediaTypeOf(type) === mediaType) ?? types[0];
}

/** Turns a call signal into bytes for the relay. Fails if the meeting's id isn't base64url. */
export function encodeCallSignal({
  meetingId,
  inviteWindow,
  ...details
}: CallSignalBody): Uint8Array {
  return wireSignal.encode({
    ...details,
    meetingId: decodeMeetingId(meetingId),
    inviteWindow: inviteWindow && InviteWindow.encode(inviteWindow).finish(),
  });
}

/**
 * Reads a received call signal. Returns undefined, and logs a line, for an unknown type or a
 * damaged payload.
 */
export function decodeCallSignal(messageType: number, payload: Uint8Array): CallSignal | undefined {
  const type = callTypeOf(messageType);
  if (!type) {
    if (messageType >= CALL_MSG_TYPE.INVITE_AUDIO) {
      const text = `收到本端不认识的呼叫类型 message_type=${messageType}`;
      console.warn(`[call-signal] ${text},已忽略(可能是上游新增)`);
    }
    return undefined;
  }

  if (payload.length > MOST_BYTES) {
    console.warn(`[call-signal] message_type=${messageType} ignored: ${payload.length} bytes`);
    return undefined;
  }

  if (messageType === CALL_MSG_TYPE.HANGUP || messageType === CALL_MSG_TYPE.MISSED) {
    try {
      if (holdsTerminal(payload)) return { type, signal: readTerminal(payload) };
    } catch (error) {
      console.warn('[call-signal] invalid terminal body', error);
      return undefined;
    }
  }

  const signal = readSignal(messageType, payload);
  return signal && { type, mediaType: mediaTypeOf(messageType), signal };
}

export function isInviteExpired(
  { ts, ttlMs }: Pick<CallSignalBody, 'ts' | 'ttlMs'>,
  now: number,
): boolean {
  return ts !== 0 && Boolean(ttlMs) && now > ts + (ttlMs ?? 0);
}

function holdsTerminal(payload: Uint8Array): boolean {
  const reader = new Reader(payload);
  while (!reader.eof) {
    const { field, type } = reader.tag();
    if (field === CALL_SIGNAL_TAG.MEETING_ID) {
      return reader.bytes().length === MEETING_ID_TEXT_BYTES;
    }
    reader.skip(type);
  }
  return false;
}

function readTerminal(payload: Uint8Array): CallSignal['signal'] {
  const terminal = CallTerminal.decode(payload);
  return { meetingId: terminal.meetingId, ts: Number(terminal.endedAtMs), terminal };
}

function readSignal(messageType: number, payload: Uint8Array): CallSignalBody | undefined {
  try {
    const { meetingId, inviteWindow, ...details } = wireSignal.decode(payload);
    if (meetingId?.length === MEETING_ID_BYTES) {
      return {
        ...details,
        meetingId: encodeMeetingId(meetingId),
        ...(inviteWindow && { inviteWindow: InviteWindow.decode(inviteWindow) }),
      };
    }
    const found = `(${meetingId?.length ?? 0}B,应为 ${MEETING_ID_BYTES}B)`;
    const text = `message_type=${messageType} 的载荷缺 meetingId 或长度不对${found}`;
    console.warn(`[call-signal] ${text},已丢弃`);
  } catch (error) {
    const reason = messageOf(error);
    console.warn(`[call-signal] message_type=${messageType} 载荷解析失败(${reason}),已丢弃`);
  }
  return undefined;
}
