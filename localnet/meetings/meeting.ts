import { randomBytes } from 'node:crypto';
import {
  type DeviceIdentity,
  EndReason,
  type InviteWindow,
  type Join,
  type MediaTicket,
  MeetingKind,
  MeetingState,
  PeerEventKind,
  type ServerFrame,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { MediaRooms } from '../media-rooms/server.ts';
import type { Rights, Tickets } from '../media-rooms/tickets.ts';

/**
 * A member counts as gone if they are missing from both the control channel and the room for longer
 * than this.
 */
const AWAY_MS = 20_000;
const TICKET_MS = 10 * 60_000;

/**
 * The rights of the called person's devices while a 1:1 call rings: they may only wait in the room.
 */
const WAITING: Rights = { canPublish: false, canSubscribe: false };

export type Device = DeviceIdentity;
export type Frame = { [Name in keyof ServerFrame]?: NonNullable<ServerFrame[Name]> };

/** A device's open connection to a meeting. Sound and pictures use another one. */
export interface Connection {
  readonly device: Device;
  send(frame: Frame): void;
  close(): void;
}

export interface MeetingPorts {
  now(): number;
  /** The address of the media server. */
  wsUrl(): string;
  tickets: Pick<Tickets, 'write'>;
  /** The media rooms, or nothing as long as nobody has ever entered one. */
  rooms(): MediaRooms | undefined;
}

export type Meeting = ReturnType<typeof createMeeting>;

/**
 * A call or a group meeting, as its server sees it.
 *
 *   call    RINGING ─ one device accepts → ACTIVE ─ one of the two leaves or stays away → ENDED
 *              └─ cancelled, declined, busy, nobody answers, or the caller stays away → ENDED
 *   group   ACTIVE ─ the host leaves or stays away → ENDED
 *
 * `mediaMembers` are the devices that take part with sound and pictures, each with its current
 * rights. Ringing phones may wait in the room too, but aren't among them.
 */
export function createMeeting(join: Join, { now, wsUrl, tickets, rooms }: MeetingPorts) {
  const { meetingId } = join;
  const creator = { did: join.did, deviceId: join.deviceId };
  const isCall = join.kind === MeetingKind.MEETING_KIND_ONE_TO_ONE;
  const snapshot = Snapshot.create({
    meetingId,
    creator,
    instanceId: randomBytes(16),
    stateVersion: 1n,
    kind: join.kind,
    ownerDid: join.did,
    calleeDid: join.calleeDid,
    createId: join.createId,
    createdAtMs: BigInt(now()),
    state: isCall ? MeetingState.MEETING_STATE_RINGING : MeetingState.MEETING_STATE_ACTIVE,
    mediaMembers: [{ device: creator, connected: false, publishAllowed: true }],
  });
  const connections = new Set<Connection>();
  /**
   * Who may connect to a group meeting, besides its host: all who were invited and not removed
   * since.
   */
  const guests = new Set<string>();
  const lastSeenMs = new Map<string, number>();

  const isEnded = () => snapshot.state === MeetingState.MEETING_STATE_ENDED;
  const memberOf = (device: Device) => snapshot.mediaMembers.find((m) => isSame(m.device, device));
  // Returns the name of a device in the media room. Apps use it to find the encryption keys of each
  // member. In groups, it is the DID.
  const identityOf = (device: Device) => (isCall ? keyOf(device) : device.did);
  const memberAs = (identity: string) =>
    snapshot.mediaMembers.find(
      ({ device }) => device && (device.did === identity || identityOf(device) === identity),
    );
  const isOnChannel = (device: Device) => [...connections].some((c) => isSame(c.device, device));
  const isInRoom = (device: Device) =>
    rooms()?.identitiesIn(meetingId).includes(identityOf(device)) ?? false;

  /** Returns what a member may do in the room, or nothing if they may not even enter. */
  function rightsOf(identity: string): Rights | undefined {
    if (isEnded()) return undefined;
    const member = memberAs(identity);
    if (member) return { canPublish: member.publishAllowed, canSubscribe: true };
    const rings =
      snapshot.state === MeetingState.MEETING_STATE_RINGING &&
      identity.startsWith(`${snapshot.calleeDid}#`);
    return rings ? WAITING : undefined;
  }

  function sendAll(frame: Frame): void {
    for (const connection of [...connections]) connection.send(frame);
  }

  /** Changes the meeting's snapshot, which only this function may do, and sends it to everybody. */
  function change(edit: () => void): void {
    edit();
    const together = snapshot.mediaMembers.filter(({ connected }) => connected).length > 1;
    if (together && !snapshot.connectedAtMs) snapshot.connectedAtMs = BigInt(now());
    snapshot.stateVersion += 1n;
    sendAll({ state: { snapshot, requestId: new Uint8Array() } });
    for (const identity of rooms()?.identitiesIn(meetingId) ?? []) {
      const rights = rightsOf(identity);
      if (rights) rooms()?.setRights(meetingId, identity, rights);
      else if (!isEnded()) rooms()?.remove(meetingId, identity);
    }
  }

  function tellOf(device: Device, kind: PeerEventKind, stateVersion = snapshot.stateVersion): void {
    sendAll({ peer: { instanceId: snapshot.instanceId, stateVersion, device, kind } });
  }

  function end(reason: EndReason): void {
    if (isEnded()) return;
    change(() => {
      snapshot.state = MeetingState.MEETING_STATE_ENDED;
      snapshot.endReason = reason;
      snapshot.endedAtMs = BigInt(now());
      snapshot.invitations = [];
    });
    rooms()?.closeRoom(meetingId);
  }

  function removeMember(device: Device, kind: PeerEventKind): void {
    // A removed device must get the reason first. From the new state it could only tell that it
    // isn't a member any more.
    tellOf(device, kind, snapshot.stateVersion + 1n);
    change(() => {
      snapshot.mediaMembers = snapshot.mediaMembers.filter((m) => !isSame(m.device, device));
    });
  }

  const isLost = (device: Device) =>
    !isOnChannel(device) &&
    !memberOf(device)?.connected &&
    now() - (lastSeenMs.get(keyOf(device)) ?? Number(snapshot.createdAtMs)) > AWAY_MS;

  return {
    snapshot: snapshot as Readonly<Snapshot>,
    isCall,
    creator,
    isEnded,
    memberOf,
    rightsOf,
    change,
    end,
    removeMember,

    mayLook: (did: string) =>
      [snapshot.ownerDid, snapshot.calleeDid].includes(did) || guests.has(did),

    /**
     * Adds a connection and tells the devices that were connected before. The new one gets the
     * meeting's snapshot as the answer to its join.
     */
    connect(connection: Connection): void {
      const { device } = connection;
      if (!isEnded() && !isOnChannel(device)) change(() => snapshot.controlMembers.push(device));
      connections.add(connection);
    },

    disconnect(connection: Connection): void {
      const { device } = connection;
      if (!connections.delete(connection) || isOnChannel(device) || isEnded()) return;
      lastSeenMs.set(keyOf(device), now());
      change(() => {
        snapshot.controlMembers = snapshot.controlMembers.filter((other) => !isSame(other, device));
      });
    },

    connectionsOf: ({ did, deviceId }: Device) =>
      [...connections].filter(({ device }) =>
        deviceId.length > 0 ? isSame(device, { did, deviceId }) : device.did === did,
      ),

    /** Notes that somebody entered the room or left it. */
    notePresence(identity: string, isIn: boolean): void {
      const member = memberAs(identity);
      if (isEnded() || !member?.device || member.connected === isIn) return;
      lastSeenMs.set(keyOf(member.device), now());
      change(() => (member.connected = isIn));
    },

    addMember(device: Device, edit = () => {}): void {
      change(() => {
        snapshot.mediaMembers.push({ device, connected: isInRoom(device), publishAllowed: true });
        edit();
      });
      tellOf(device, PeerEventKind.PEER_EVENT_KIND_JOINED);
    },

    invite(window: InviteWindow): void {
      for (const did of window.inviteeDids) guests.add(did);
      change(() => snapshot.invitations.push(window));
    },

    /** Removes a guest, who may come back only after a new invitation. */
    forget(did: string): void {
      guests.delete(did);
      for (const connection of [...connections]) {
        if (connection.device.did === did) connection.close();
      }
    },

    ticketFor(device: Device): MediaTicket | undefined {
      const identity = identityOf(device);
      const rights = rightsOf(identity);
      if (!rights) return undefined;
      const expiresAtMs = now() + TICKET_MS;
      const jwt = tickets.write({ ...rights, room: meetingId, identity }, expiresAtMs);
      return { jwt, identity, wsUrl: wsUrl(), expiresAtMs: BigInt(expiresAtMs) };
    },

    /**
     * Ends a call if nobody answers or one of the two stays away, and a group meeting if its host
     * does. Removes other members who stay away.
     */
    lookAfter(): void {
      if (isEnded()) return;
      const { invitations, answeredBy, mediaMembers } = snapshot;
      const open = invitations.filter(({ acceptUntilMs }) => now() <= Number(acceptUntilMs));
      const isRinging = snapshot.state === MeetingState.MEETING_STATE_RINGING;
      if (isRinging && open.length < invitations.length) {
        end(EndReason.END_REASON_TIMEOUT);
      } else if (isLost(creator) || (answeredBy && isLost(answeredBy))) {
        end(isCall ? EndReason.END_REASON_DISCONNECTED : EndReason.END_REASON_HOST_DISCONNECTED);
      } else if (!isCall) {
        if (open.length < invitations.length) change(() => (snapshot.invitations = open));
        for (const { device } of mediaMembers) {
          if (device && isLost(device)) removeMember(device, PeerEventKind.PEER_EVENT_KIND_LEFT);
        }
      }
    },
  };
}

export const isSame = (one: Device | undefined, other: Device | undefined): boolean =>
  one !== undefined && other !== undefined && keyOf(one) === keyOf(other);

export const keyOf = ({ did, deviceId }: Device): string =>
  `${did}#${Buffer.from(deviceId).toString('hex')}`;
