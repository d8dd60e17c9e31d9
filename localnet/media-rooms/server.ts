import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { DisconnectReason, LeaveRequest_Action } from '@livekit/protocol';
import { WebSocketServer } from 'ws';
import { refuseUpgrade } from '../loopback.ts';
import type { Member } from './member.ts';
import { createRoom, type Room } from './room.ts';
import { createSignalling, readJoinRequest, type Signalling } from './signalling.ts';
import type { Rights, Ticket, Tickets } from './tickets.ts';

/** How long a ticket is valid that lets a member come back after losing the socket. */
const RETURN_TICKET_MS = 24 * 60 * 60 * 1000;

export interface MediaRoomsPorts {
  now?(): number;
  tickets: Tickets;
  /**
   * Returns the current rights of a ticket's holder, which may have changed since it was issued.
   */
  rightsOf?(ticket: Ticket): Rights | undefined;
  /**
   * Called when somebody enters or leaves a room. They are in it as long as their socket is open.
   */
  onPresence?(room: string, identity: string, isIn: boolean): void;
}

export type MediaRooms = ReturnType<typeof createMediaRooms>;

/**
 * Imitates the media server, on sockets that come from another HTTP server. A room starts with its
 * first member and ends with its last. Operations on absent members do nothing.
 */
export function createMediaRooms({
  now = Date.now,
  tickets,
  rightsOf = (ticket) => ticket,
  onPresence,
}: MediaRoomsPorts) {
  const sockets = new WebSocketServer({ noServer: true });
  const rooms = new Map<string, Room>();

  const memberOf = (room: string, identity: string) => rooms.get(room)?.members.get(identity);
  const membersOf = (room: string) => [...(rooms.get(room)?.members.values() ?? [])];

  function openRoom(name: string): Room {
    const room = createRoom(name, (identity) => {
      if (room.members.size === 0) rooms.delete(name);
      onPresence?.(name, identity, false);
    });
    rooms.set(name, room);
    return room;
  }

  function join(ticket: Ticket, rights: Rights, url: URL, signalling: Signalling): void {
    const { room, identity } = ticket;
    const request = readJoinRequest(url);
    if (request.reconnect) {
      // The server keeps nothing of a lost socket, so the client has to start again.
      const action = LeaveRequest_Action.RECONNECT;
      signalling.send({
        case: 'leave',
        value: { reason: DisconnectReason.STATE_MISMATCH, action },
      });
      signalling.close();
      return;
    }
    memberOf(room, identity)?.leave(DisconnectReason.DUPLICATE_IDENTITY);
    const member = (rooms.get(room) ?? openRoom(room)).admit(identity, rights, request, signalling);
    renewTicket(member, { room, identity, ...rights });
    onPresence?.(room, identity, true);
  }

  function renewTicket(member: Member, ticket: Ticket): void {
    member.send({ case: 'refreshToken', value: tickets.write(ticket, now() + RETURN_TICKET_MS) });
  }

  return {
    upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      const url = new URL(request.url ?? '/', 'http://localhost');
      const ticket = tickets.shownBy(url, request.headers);
      const rights = ticket && rightsOf(ticket);
      if (!rights || url.pathname !== '/rtc/v1') {
        refuseUpgrade(stream, rights ? '404 Not Found' : '401 Unauthorized');
        return;
      }
      sockets.handleUpgrade(request, stream, head, (socket) => {
        const signalling = createSignalling(socket);
        try {
          join(ticket, rights, url, signalling);
        } catch (error) {
          console.error('[media rooms] a join failed:', error);
          signalling.cutOff();
        }
      });
    },

    countPeople: () => [...rooms.keys()].flatMap(membersOf).length,
    identitiesIn: (room: string) => membersOf(room).map(({ identity }) => identity),

    /** Changes a member's rights. Without the right to publish, microphone and camera end. */
    setRights(room: string, identity: string, rights: Rights): void {
      const member = memberOf(room, identity);
      if (!member || member.has(rights)) return;
      renewTicket(member, { room, identity, ...rights });
      member.setRights(rights);
    },

    remove(room: string, identity: string): void {
      memberOf(room, identity)?.leave(DisconnectReason.PARTICIPANT_REMOVED);
    },

    closeRoom(room: string): void {
      for (const member of membersOf(room)) member.leave(DisconnectReason.ROOM_DELETED);
    },

    /** Cuts connections as a bad network does: those of one member, of one room, or all. */
    cutOff(room?: string, identity?: string): void {
      for (const name of room ? [room] : [...rooms.keys()]) {
        for (const member of membersOf(name)) {
          if (!identity || member.identity === identity) member.cutOff();
        }
      }
    },
  };
}
