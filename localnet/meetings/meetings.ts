import {
  type ClientFrame,
  type Join,
  JoinMode,
  MeetingState,
  ResultCode,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { createCommands, isId, MeetingRefusal, type Obey, sameBytes } from './commands.ts';
import {
  type Connection,
  createMeeting,
  type Frame,
  isSame,
  keyOf,
  type Meeting,
  type MeetingPorts,
} from './meeting.ts';

const LOOK_AFTER_MS = 250;
/** Ended meetings are kept for phones that were off and ask how their call ended. */
const KEEP_ENDED_MS = 30 * 60_000;

interface Kept {
  meeting: Meeting;
  obey: Obey;
  /** The finished requests, by device and request id, so that a repeated one isn't done twice. */
  done: Map<string, { bytes: Uint8Array; answer: Frame }>;
}

export type Meetings = ReturnType<typeof createMeetings>;

/** All meetings of one media server. They are lost when the server stops. */
export function createMeetings(ports: MeetingPorts) {
  const { now } = ports;
  const meetings = new Map<string, Kept>();
  let watch: NodeJS.Timeout | undefined;

  function lookAfter(): void {
    for (const [id, { meeting }] of meetings) {
      meeting.lookAfter();
      const { endedAtMs } = meeting.snapshot;
      if (endedAtMs && now() - Number(endedAtMs) > KEEP_ENDED_MS) meetings.delete(id);
    }
    if (meetings.size > 0) return;
    clearInterval(watch);
    watch = undefined;
  }

  function create(join: Join): Kept {
    const known = meetings.get(join.meetingId);
    if (known) {
      const { creator, snapshot } = known.meeting;
      // The creator repeats the request, because the first answer was lost.
      if (sameBytes(snapshot.createId, join.createId) && isSame(creator, join)) return known;
      throw new MeetingRefusal(ResultCode.RESULT_CODE_REQUEST_CONFLICT);
    }
    const meeting = createMeeting(join, ports);
    const kept = { meeting, obey: createCommands(meeting, now), done: new Map() };
    meetings.set(join.meetingId, kept);
    watch ??= setInterval(lookAfter, LOOK_AFTER_MS).unref();
    return kept;
  }

  return {
    get: (meetingId: string) => meetings.get(meetingId)?.meeting,
    snapshots: () => [...meetings.values()].map(({ meeting }) => Snapshot.create(meeting.snapshot)),

    /**
     * Lets a device onto the control channel. It receives the answer to its join before anything
     * else.
     */
    enter(join: Join, connection: Connection): Frame {
      const { meetingId, mode } = join;
      const kept = mode === JoinMode.JOIN_MODE_CREATE ? create(join) : meetings.get(meetingId);
      const answer = { connectionId: new Uint8Array(), serverTimeMs: BigInt(now()) };
      if (!kept) {
        const state = MeetingState.MEETING_STATE_NOT_FOUND;
        const snapshot = Snapshot.create({ meetingId, state });
        return { joinAck: { ...answer, snapshot, ticket: undefined } };
      }
      const { meeting } = kept;
      if (!meeting.mayLook(join.did)) throw new MeetingRefusal(ResultCode.RESULT_CODE_NOT_ELIGIBLE);
      meeting.connect(connection);
      const ticket = meeting.memberOf(join) && meeting.ticketFor(join);
      return { joinAck: { ...answer, snapshot: meeting.snapshot, ticket } };
    },

    leave: (meetingId: string, connection: Connection) =>
      meetings.get(meetingId)?.meeting.disconnect(connection),

    /** Carries out a device's request and answers it. */
    take(meetingId: string, { device, send }: Connection, frame: ClientFrame, bytes: Uint8Array) {
      const kept = meetings.get(meetingId);
      if (!kept) throw new MeetingRefusal(ResultCode.RESULT_CODE_NOT_FOUND);
      const { meeting, obey, done } = kept;
      const { snapshot } = meeting;
      if (frame.sync) return send({ state: { snapshot, requestId: frame.sync.requestId } });

      const { operation } =
        frame.signal ?? frame.ctrl ?? frame.leave ?? frame.startInvite ?? frame.refreshTicket ?? {};
      if (!operation || !isId(operation.requestId)) {
        throw new MeetingRefusal(ResultCode.RESULT_CODE_BAD_REQUEST);
      }
      const { requestId, instanceId } = operation;
      const answerWith = (code: ResultCode, more = {}): Frame => ({
        result: {
          requestId,
          code,
          instanceId: snapshot.instanceId,
          stateVersion: snapshot.stateVersion,
          ticket: undefined,
          invite: undefined,
          ...more,
        },
      });
      const key = `${keyOf(device)} ${Buffer.from(requestId).toString('hex')}`;
      const before = done.get(key);
      if (before) {
        const isRepeat = sameBytes(before.bytes, bytes);
        return send(isRepeat ? before.answer : answerWith(ResultCode.RESULT_CODE_REQUEST_CONFLICT));
      }
      try {
        if (!sameBytes(instanceId, snapshot.instanceId)) {
          throw new MeetingRefusal(ResultCode.RESULT_CODE_BAD_REQUEST);
        }
        const { afterwards, ...more } = obey(device, frame);
        const answer = answerWith(ResultCode.RESULT_CODE_OK, more);
        done.set(key, { bytes, answer });
        send(answer);
        afterwards?.();
      } catch (error) {
        // A refused request is answered, but not remembered in `done`, because it may be allowed
        // later.
        if (!(error instanceof MeetingRefusal)) throw error;
        send(answerWith(error.code));
      }
    },

    notePresence: (meetingId: string, identity: string, isIn: boolean) =>
      meetings.get(meetingId)?.meeting.notePresence(identity, isIn),
  };
}
