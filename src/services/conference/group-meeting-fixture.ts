import { vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { MeetingChannelStatus } from '@/services/meeting/meeting-channel';
import { MeetingState, ServerFrame, Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import { createConferenceStore } from './conference-store';
import type { GroupMeetingSession } from './sessions/group-meeting-session';

export const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
export const GROUP = 'f'.repeat(32);
const didOf = (digit: string) => canonicalDid(digit.repeat(32));
export const [SELF, HOST, BOB] = [didOf('1'), didOf('2'), didOf('3')] as const;

export const ME = { did: SELF, name: 'Me' };

/** A member is connected and may speak, unless the fields say otherwise. */
type Present = { did: string; connected?: boolean; publishAllowed?: boolean };

const snapshotOf = (fields: Partial<Snapshot>, present: readonly Present[]) =>
  Snapshot.fromPartial({
    ...{ meetingId: MEETING, ownerDid: HOST, state: MeetingState.MEETING_STATE_ACTIVE },
    ...{ instanceId: new Uint8Array(16).fill(7) },
    mediaMembers: present.map(({ did, connected = true, publishAllowed = true }) => ({
      device: { did, deviceId: new Uint8Array(16).fill(1) },
      ...{ connected, publishAllowed },
    })),
    ...fields,
  });

/** A meeting with the host and this device. `say` plays the server's next message. */
export function startGroupMeeting() {
  const store = createConferenceStore({ pushLog() {}, serverTimeNow: () => 0 });
  store.beginConference(MEETING, 0, ME, HOST);

  let snapshot: Snapshot | undefined = snapshotOf({}, [{ did: HOST }, { did: SELF }]);
  let status: MeetingChannelStatus = 'ready';
  const frames = new Set<(frame: ServerFrame) => void>();
  const statuses = new Set<(status: MeetingChannelStatus) => void>();
  const add = <Listener>(to: Set<Listener>) => {
    return (listener: Listener) => {
      to.add(listener);
      return () => void to.delete(listener);
    };
  };
  const session = {
    self: { did: SELF, deviceId: new Uint8Array(16).fill(1) },
    channel: {
      getSnapshot: () => snapshot,
      getStatus: () => status,
      subscribe: add(frames),
      subscribeStatus: add(statuses),
    },
    ownMember: () => snapshot?.mediaMembers.find(({ device }) => device?.did === SELF),
    runtime: { connectMedia: vi.fn(), dispose: vi.fn(async () => {}) },
    ...{ control: vi.fn(), invite: vi.fn(), leave: vi.fn(async () => {}) },
  };

  const send = (frame: Partial<ServerFrame>) => {
    for (const listener of frames) listener({ ...ServerFrame.fromPartial({}), ...frame });
  };
  return {
    store,
    members: () => store.conferenceState().members,
    /** Has only those parts of a session that the tested code uses. */
    session: session as typeof session & GroupMeetingSession,
    send,
    /** `isBack`: the channel was away, and this is the answer to its new join. */
    say(present: readonly Present[], fields: Partial<Snapshot> = {}, isBack = false): void {
      snapshot = snapshotOf(fields, present);
      send(ServerFrame.fromPartial(isBack ? { joinAck: { snapshot } } : { state: { snapshot } }));
    },
    setStatus(next: MeetingChannelStatus): void {
      status = next;
      for (const listener of statuses) listener(next);
    },
  };
}
