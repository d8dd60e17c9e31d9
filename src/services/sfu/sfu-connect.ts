/**
 * This device's connection to the room of a media server. Microphone and camera belong to one
 * meeting at a time:
 *
 *   nobody's ── connectMeetingMedia ──► the meeting's: connecting → connected ⇄ reconnecting
 *      ▲                                                  │ failed, left, canceled
 *      └──────────────────────────────────────────────────┘
 *
 * A device on standby is in the room, but isn't heard until `promoteStandbyMedia`.
 */

import { CodedError, messageOf } from '@/lib/errors';
import type { SfuKeyProvider } from '@/platform/calls/sfu-media.types';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import type { liveKitClient } from '@/services/call-media/media-client';
import type { MediaTicket } from '@/services/wire/gen/signal-v1-meeting';
import { describeErr, type RoomToken, roomTokenFromMeetingTicket } from './room-token';
import { createSfuConnState } from './sfu-conn-state';

/** The addresses of the media server that hosts a meeting. */
export interface SfuEndpoint {
  wsUrl: string;
  peerId: string;
  apiUrl: string;
}

export interface SfuConnection {
  /** The media server's id in the list of media servers. */
  peerId: string;
  wsUrl: string;
  token: RoomToken;
}

/** Sets the media keys of a meeting before anything is sent or received. */
export type OnKeyProvider = (keyProvider: SfuKeyProvider, identity: string) => Promise<void>;

interface MeetingMediaRequest {
  meetingId: string;
  /** The name by which the room knows this device. */
  identity: string;
  peerId: string;
  ticket: MediaTicket;
  signal: AbortSignal;
  /** The present server time, in milliseconds. */
  now: number;
  onKeyProvider: OnKeyProvider;
  standby?: boolean;
  isLoud?: boolean;
}

export interface RoomEntry {
  meetingId: string;
  token: RoomToken;
  onKeyProvider?: OnKeyProvider;
  standby?: boolean;
  isLoud?: boolean;
  /**
   * Fails if the user has left the meeting, or it has ended, while this device was still
   * connecting.
   */
  assertWanted(): void;
}

/**
 * The code of the error if this device has left the meeting while it connected, or is still in
 * another one. So the media server isn't to blame.
 */
export const MEDIA_NOT_WANTED = 'ERR_MEDIA_NOT_WANTED';

type Media = Pick<
  typeof liveKitClient,
  'prepare' | 'connect' | 'disconnect' | 'promoteStandby' | 'onConnectionState'
>;

export type SfuConnect = ReturnType<typeof createSfuConnect>;

export function createSfuConnect(media: Media) {
  const conn = createSfuConnState();
  const { getConnSnapshot, subscribeConn } = conn;
  let owner: string | undefined;
  let connection: SfuConnection | undefined;
  let isFollowing = false;

  /**
   * Keeps the connection's state up to date with the events of the room. Does nothing if it already
   * does that.
   */
  function followRoom(): void {
    if (isFollowing) return;
    isFollowing = true;
    media.onConnectionState((roomState) => {
      const { state } = getConnSnapshot();
      if (roomState === 'reconnecting' || roomState === 'connected') {
        conn.update({ state: roomState });
      } else if (roomState === 'failed' && state === 'connected') {
        conn.update({ state: 'failed', error: '[connect] 连接中断' });
      } else if (roomState === 'idle' && (state === 'connected' || state === 'reconnecting')) {
        conn.reset();
      }
    });
  }

  async function enterRoom(entry: RoomEntry): Promise<SfuConnection> {
    const { meetingId, token, onKeyProvider, standby, isLoud, assertWanted } = entry;
    const { peerId, wsUrl, jwt, identity } = token;
    const keyProvider = await media.prepare(identity);
    assertWanted();
    if (onKeyProvider) {
      await measureCallStep(meetingId, 'media_keys', () => onKeyProvider(keyProvider, identity));
    }
    assertWanted();
    await media.connect(wsUrl, jwt, meetingId, { standby, isLoud });
    assertWanted();
    connection = { peerId, wsUrl, token };
    return connection;
  }

  async function closeRoom(): Promise<void> {
    connection = undefined;
    await media.disconnect().catch((error) => {
      console.warn(`[connect] disconnect 异常(忽略):${describeErr(error)}`);
    });
  }

  async function leaveRoom(): Promise<void> {
    const leaving = owner;
    await closeRoom();
    // If another meeting has begun in the meantime, the connection's state belongs to that one.
    if (owner === leaving) conn.reset();
  }

  async function disconnectFromSfu(): Promise<void> {
    owner = undefined;
    await leaveRoom();
  }

  async function disconnectFromSfuIfMeeting(meetingId: string | undefined): Promise<boolean> {
    if (!meetingId || owner !== meetingId) return false;
    await disconnectFromSfu();
    return true;
  }

  return {
    getConnSnapshot,
    subscribeConn,

    /**
     * Enters the media room of a meeting. Fails without changing anything if another meeting is
     * using the microphone and camera.
     */
    async connectMeetingMedia(request: MeetingMediaRequest): Promise<SfuConnection> {
      const { meetingId, identity, peerId, ticket, signal, now, onKeyProvider } = request;
      const token = roomTokenFromMeetingTicket(ticket, { now, identity, meetingId, peerId });
      const isWanted = () => !signal.aborted && owner === meetingId;
      const assertWanted = () => {
        if (!isWanted()) throw canceledError();
      };
      if (signal.aborted) throw canceledError();
      if (owner !== undefined && owner !== meetingId) {
        throw new CodedError(MEDIA_NOT_WANTED, 'another meeting owns the local media');
      }
      owner = meetingId;
      followRoom();
      conn.begin({ state: 'connecting', meetingId, peerId, attempt: 1 });
      try {
        const { standby, isLoud } = request;
        const entry = { meetingId, token, onKeyProvider, standby, isLoud, assertWanted };
        const entered = await enterRoom(entry);
        conn.update({ state: 'connected' });
        return entered;
      } catch (error) {
        console.warn('[meeting] media connection failed', messageOf(error));
        // Whoever leaves during the attempt makes it fail in any of its steps.
        const reason = isWanted() ? error : canceledError();
        await disconnectFromSfuIfMeeting(meetingId);
        throw reason;
      }
    },

    /**
     * Once the user has answered the call, waits until the media server lets this device speak and
     * hear. If that fails, this device leaves the room.
     */
    async promoteStandbyMedia(meetingId: string, timeoutMs: number): Promise<boolean> {
      if (owner !== meetingId) return false;
      const promote = () => media.promoteStandby(meetingId, timeoutMs);
      const isPromoted = await measureCallStep(meetingId, 'standby_promote', promote).catch(
        (error) => {
          console.warn('[meeting] standby promote failed', messageOf(error));
          return false;
        },
      );
      if (!isPromoted) await disconnectFromSfuIfMeeting(meetingId);
      return isPromoted;
    },

    disconnectFromSfu,
    /**
     * Leaves the media room of a meeting. Does nothing and returns false if this device is neither
     * in that room nor entering it.
     */
    disconnectFromSfuIfMeeting,

    /** For `self-connect`, which enters a media room without a meeting to test the servers. */
    room: {
      conn,
      current: (): SfuConnection | undefined => connection,
      isOwner: (meetingId: string): boolean => owner === meetingId,
      /** Gives the microphone and camera to this meeting, even if another one has them. */
      takeOver(meetingId: string): void {
        owner = meetingId;
        followRoom();
      },
      enter: enterRoom,
      /** Leaves the room, but keeps the connection's state for another attempt. */
      close: closeRoom,
      leave: leaveRoom,
    },
  };
}

const canceledError = () => new CodedError(MEDIA_NOT_WANTED, 'meeting media connection canceled');
