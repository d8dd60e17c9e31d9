/**
 * The media server: how it is found, who may enter which room, the meetings and the rooms.
 *
 *   a relay names its address → /sfu/v1/stat and /sfu/v1/token
 *                             → /sfu/v1/meeting/…   control channel: who belongs to a meeting
 *                             → /rtc                room: sound and pictures, with a ticket
 */

import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { toString as toText } from 'uint8arrays/to-string';
import { generateSignerKey, signPayload } from '@/services/crypto/account-keys';
import { Writer } from '@/services/wire/wire-io';
import type { sfu as endpoints } from './contract/services.ts';
import { base64, utf8 } from './fields.ts';
import type { Handlers, Server } from './http.ts';
import { refuseUpgrade } from './loopback.ts';
import type { MediaRooms } from './media-rooms/server.ts';
import { createTickets, type Rights, type Ticket } from './media-rooms/tickets.ts';
import { createControlChannel } from './meetings/control-channel.ts';
import { createMeetings } from './meetings/meetings.ts';
import { createNonces } from './nonces.ts';
import { Refusal } from './refusal.ts';
import type { State } from './state.ts';
import type { Known } from './verify.ts';

const REGION = 'local';
const TICKET_MS = 10 * 60_000;
const RECORD_SECONDS = 600;
/**
 * The bytes before an Ed25519 key in a peer id. They say that the key itself follows and not its
 * hash, then give the length (36 bytes), the key's type and its length.
 */
const PEER_ID_HEAD = [0x00, 0x24, 0x08, 0x01, 0x12, 0x20];

export type Sfu = ReturnType<typeof openSfu>;
export type SfuPart = 'control channels' | 'rooms';

export function openSfu(state: State, known: Known, port: () => number) {
  const { now } = known;
  const key = generateSignerKey();
  const peerId = Uint8Array.of(...PEER_ID_HEAD, ...key.publicKey);
  const wsUrl = () => `ws://127.0.0.1:${port()}`;
  const apiUrl = () => `http://127.0.0.1:${port()}/sfu/v1`;
  const tickets = createTickets(now);
  const nonces = createNonces(now);
  const away = new Set<SfuPart>();
  let rooms: MediaRooms | undefined;
  let loading: Promise<MediaRooms> | undefined;

  const meetings = createMeetings({ now, wsUrl, tickets, rooms: () => rooms });
  const channel = createControlChannel({ state, known, nonces, meetings });

  /**
   * Returns the rights of a ticket's holder in a room. A room without a meeting is open to anybody
   * with a ticket.
   */
  const rightsOf = (ticket: Ticket): Rights | undefined => {
    const meeting = meetings.get(ticket.room);
    return meeting ? meeting.rightsOf(ticket.identity) : ticket;
  };

  /** Loads the media rooms. That takes 0.6 s, so it happens only when somebody enters a room. */
  async function loadRooms(): Promise<MediaRooms> {
    const { createMediaRooms } = await import('./media-rooms/server.ts');
    rooms = createMediaRooms({ now, tickets, rightsOf, onPresence: meetings.notePresence });
    return rooms;
  }

  const rest: Handlers<typeof endpoints> = {
    '/sfu/v1/stat': () => ({
      livekit_up: !away.has('rooms'),
      accepting: true,
      participants: rooms?.countPeople() ?? 0,
      cpu: 0,
      region: REGION,
    }),
    '/sfu/v1/token': ({ meeting_id: room, did: identity, nonce }) => {
      if (!nonces.use(nonce)) {
        throw new Refusal(401, 'ERR_REPLAY_SUSPECTED', 'this request came before');
      }
      const rights = rightsOf({ room, identity, canPublish: true, canSubscribe: true });
      if (!rights) throw new Refusal(403, 'ERR_NOT_ELIGIBLE', 'not a member of this meeting');
      const expiresAt = now() + TICKET_MS;
      const people = rooms?.identitiesIn(room).length ?? 0;
      return {
        jwt: tickets.write({ ...rights, room, identity }, expiresAt),
        ws_url: wsUrl(),
        identity,
        expires_at: expiresAt,
        room_existed: people > 0,
        num_participants: people,
      };
    },
  };

  return {
    rest,
    meetings: meetings.snapshots,

    /**
     * Tells whether a ticket is valid. Clients ask this over HTTP if their socket was refused,
     * because browsers don't tell them why.
     */
    tickets: {
      answer({ url, headers }) {
        if (away.has('rooms')) throw new Refusal(503, 'ERR_UNAVAILABLE', 'the rooms are away');
        const ticket = tickets.shownBy(url, headers);
        const isValid = ticket && rightsOf(ticket);
        return isValid ? { body: 'OK' } : { status: 401, body: 'the ticket is not valid' };
      },
    } satisfies Server as Server,

    candidate: () => ({
      peerId: toText(peerId, 'base58btc'),
      wsUrl: wsUrl(),
      apiUrl: apiUrl(),
      region: REGION,
    }),

    /**
     * The media server's description of itself, which relays give out. It is signed with the key of
     * the server's peer id.
     */
    record() {
      const record = new Writer()
        .bytes(1, peerId)
        .bytes(2, utf8(wsUrl()))
        .bytes(3, utf8(apiUrl()))
        .bytes(5, utf8(REGION))
        .varint(9, now())
        .varint(10, RECORD_SECONDS)
        .finish();
      const signed = Buffer.concat([utf8('quenda:sfu-record:v1'), record]);
      const signature = new Writer().bytes(11, signPayload(key, signed)).finish();
      return { peer_id: base64(peerId), record: base64(Buffer.concat([record, signature])) };
    },

    upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      const isForRooms = request.url?.startsWith('/rtc') ?? false;
      if (away.has(isForRooms ? 'rooms' : 'control channels')) {
        refuseUpgrade(stream, '503 Service Unavailable');
      } else if (isForRooms) {
        loading ??= loadRooms();
        loading.then(
          (rooms) => rooms.upgrade(request, stream, head),
          (error) => {
            console.error('[local network] the media rooms did not load:', error);
            refuseUpgrade(stream, '500 Internal Server Error');
          },
        );
      } else channel.upgrade(request, stream, head);
    },

    takeAway(part: SfuPart) {
      away.add(part);
      if (part === 'rooms') rooms?.cutOff();
      else channel.cutOff();
      return async () => void away.delete(part);
    },
  };
}
