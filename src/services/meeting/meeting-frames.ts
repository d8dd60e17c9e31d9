import { bytesToHex } from '@noble/hashes/utils.js';
import {
  ClientFrame,
  MeetingState,
  ServerFrame,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';

export const MAX_MEETING_FRAME_BYTES = 262_144;

export const requestKey = (requestId: Uint8Array): string => bytesToHex(requestId);

export const copySnapshot = (snapshot: Snapshot): Snapshot =>
  Snapshot.decode(Snapshot.encode(snapshot).finish());

export const copyServerFrame = (frame: ServerFrame): ServerFrame =>
  ServerFrame.decode(ServerFrame.encode(frame).finish());

/** Whether this is the last snapshot, because the meeting has ended or doesn't exist. */
export const isTerminalSnapshot = ({ state }: Pick<Snapshot, 'state'>): boolean =>
  state === MeetingState.MEETING_STATE_ENDED || state === MeetingState.MEETING_STATE_NOT_FOUND;

export const encodeClientFrame = (frame: Partial<ClientFrame>): Uint8Array =>
  ClientFrame.encode(ClientFrame.fromPartial(frame)).finish();

/**
 * Decodes a message of the server. Fails unless exactly one of its fields is set, which tells what
 * kind of message it is.
 */
export function decodeServerFrame(data: unknown): ServerFrame {
  const bytes = typeof data === 'string' ? undefined : new Uint8Array(data as ArrayBuffer);
  if (!bytes || bytes.length === 0 || bytes.length > MAX_MEETING_FRAME_BYTES) {
    throw new Error('invalid binary frame');
  }
  const frame = ServerFrame.decode(bytes);
  if (!hasOneMember(frame)) throw new Error('invalid server oneof');
  return frame;
}

export const hasOneMember = (frame: object): boolean =>
  Object.values(frame).filter((member) => member !== undefined).length === 1;
