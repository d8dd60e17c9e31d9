import { useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { createSnapshot } from '@/lib/snapshot';

const MAX_STACK_LENGTH = 1800;

export interface ConferenceMember {
  did: Did;
  name: string;
  /**
   * Whose picture is shown: nobody's if only the meeting's server says who the member is. The
   * screens set this with `useMemberNames`.
   */
  profileDid?: Did;
  isSelf: boolean;
  micOn: boolean;
  videoOn: boolean;
  speaking: boolean;
  /** Whether this user has silenced the member for themselves. */
  locallyMuted: boolean;
  mutedByHost: boolean;
  reconnecting: boolean;
  /** Whether the member's connection is poor or lost. */
  weak: boolean;
  mediaLost: boolean;
}

const NO_FLAGS = {
  locallyMuted: false,
  mutedByHost: false,
  reconnecting: false,
  weak: false,
  mediaLost: false,
};

/** Flags that are missing in an update keep their current value. */
export type ConferenceMemberUpdate = Omit<ConferenceMember, keyof typeof NO_FLAGS> &
  Partial<typeof NO_FLAGS>;

export interface ConferenceNotice {
  text: string;
  kind: 'joined' | 'left';
}

export interface ConferenceState {
  /** Empty if there is no meeting. */
  meetingId: string;
  /** The group in which the meeting was started. May be empty. */
  groupId: string;
  /**
   * When the meeting started or, if this user was invited, when the invitation was sent. In server
   * time, 0 if unknown.
   */
  startedAt: number;
  /**
   * Stays as it was when the meeting began. No server can make somebody else the host: this user's
   * device would otherwise tell the group in their name that their meeting has ended.
   */
  hostDid: Did;
  /** Whose encrypted invitation has led this user to the meeting. The host invites themselves. */
  inviterDid: Did;
  /** The people whom this user has invited. */
  invited: readonly Did[];
  /** This user first, then the other members in the order in which they joined. */
  members: readonly ConferenceMember[];
  /** The state of the connection for sound and video. */
  conn: 'idle' | 'connecting' | 'connected' | 'reconnecting';
  notice: ConferenceNotice | null;
  /** Why the last meeting ended, in Chinese. Translated where it is shown. */
  endedReason: string | null;
  /** Whether the meeting goes on without its screen. */
  minimized: boolean;
  /** Whether the user was invited to the meeting, but hasn't joined it yet. */
  seededFromInvite: boolean;
  /** The media server from the invitation. */
  sfu: { wsUrl: string; peerId: string } | null;
  mediaType: 'audio' | 'video';
  /** The camera that was used last. */
  cameraFacing: 'front' | 'back';
}

const NO_MEETING: ConferenceState = {
  meetingId: '',
  groupId: '',
  startedAt: 0,
  hostDid: NOBODY,
  inviterDid: NOBODY,
  invited: [],
  members: [],
  conn: 'idle',
  notice: null,
  endedReason: null,
  minimized: false,
  seededFromInvite: false,
  sfu: null,
  mediaType: 'audio',
  cameraFacing: 'front',
};

interface BeginOptions extends Partial<Pick<ConferenceState, 'inviterDid' | 'invited'>> {
  seededFromInvite?: boolean;
  mediaType?: ConferenceState['mediaType'];
}

interface ConferenceStorePorts {
  pushLog: typeof pushLog;
  serverTimeNow(): number;
}

/**
 * The group meeting that this device is in or may join:
 *
 *   none ── beginConference ─────────────────────────────► joined ── endConference ──► none
 *   none ── beginConference({ seededFromInvite: true }) ─► seeded ── markConferenceJoined ─► joined
 *                                                          seeded ── endConference ──► none
 *
 * It is kept in memory only. After a reload of the page, `unfinished-meeting` leads the user back.
 */
export function createConferenceStore(ports: ConferenceStorePorts) {
  const conference = createSnapshot(NO_MEETING);

  const change = (fields: Partial<ConferenceState>): void =>
    conference.set({ ...conference.get(), ...fields });

  const memberOf = (did: Did) => conference.get().members.find((member) => member.did === did);

  const changeMember = (did: Did, fields: Partial<ConferenceMember>): void =>
    change({
      members: conference
        .get()
        .members.map((member) => (member.did === did ? { ...member, ...fields } : member)),
    });

  return {
    conferenceState: conference.get,
    subscribeConference: conference.subscribe,

    /** Replaces any earlier meeting. The new one has this user as its only member. */
    beginConference(
      meetingId: string,
      startedAt: number,
      { did, name }: Pick<ConferenceMember, 'did' | 'name'>,
      hostDid: Did,
      groupId = '',
      options: BeginOptions = {},
    ): void {
      const { seededFromInvite = false, mediaType = 'audio' } = options;
      const { inviterDid = did, invited = [] } = options;
      const media = { micOn: false, videoOn: false, speaking: false };
      const members = [{ did, name, isSelf: true, ...media, ...NO_FLAGS }];
      conference.set({
        ...NO_MEETING,
        ...{ meetingId, groupId, startedAt, hostDid, inviterDid, invited },
        ...{ members, seededFromInvite, mediaType },
      });
    },

    setConferenceSfu(sfu: ConferenceState['sfu']): void {
      const before = conference.get().sfu;
      if (before?.wsUrl !== sfu?.wsUrl || before?.peerId !== sfu?.peerId) change({ sfu });
    },

    markConferenceJoined(): void {
      if (conference.get().seededFromInvite) change({ seededFromInvite: false });
    },

    isHostingConference(): boolean {
      const state = conference.get();
      return state.meetingId !== '' && isHostedBySelf(state);
    },

    noteInvited(did: Did): void {
      const { invited } = conference.get();
      if (!invited.includes(did)) change({ invited: [...invited, did] });
    },

    /**
     * Removes the meeting from the store. `reason` is shown to the user, `source` only appears in
     * the log.
     */
    endConference(reason?: string, source = 'unspecified'): void {
      const state = conference.get();
      if (state.meetingId) {
        ports.pushLog('voip', 'warn', '[conference-diag] end', {
          ctx: {
            source,
            meeting: state.meetingId.slice(0, 8),
            conn: state.conn,
            isHost: isHostedBySelf(state),
            members: state.members.length,
            videos: state.members.filter(({ videoOn }) => videoOn).length,
            elapsedMs: state.startedAt && Math.max(0, ports.serverTimeNow() - state.startedAt),
            minimized: state.minimized,
            seeded: state.seededFromInvite,
            hasUiReason: Boolean(reason),
            stack: new Error().stack?.slice(0, MAX_STACK_LENGTH) || 'unavailable',
          },
        });
      }
      conference.set({ ...NO_MEETING, endedReason: reason ?? null });
    },

    upsertMember(update: ConferenceMemberUpdate): void {
      const { members } = conference.get();
      const before = memberOf(update.did);
      const member = { ...(before ? flagsOf(before) : NO_FLAGS), ...update };
      change({
        members: before
          ? members.map((other) => (other === before ? member : other))
          : [...members, member],
      });
    },

    removeMember(did: Did): void {
      if (!memberOf(did)) return;
      change({ members: conference.get().members.filter((member) => member.did !== did) });
    },

    /** Sets who is speaking now. Members who are reconnecting never count as speaking. */
    setSpeaking(dids: readonly Did[]): void {
      const { members } = conference.get();
      const next = members.map((member) => {
        const speaking = !member.reconnecting && dids.includes(member.did);
        return speaking === member.speaking ? member : { ...member, speaking };
      });
      if (next.some((member, index) => member !== members[index])) change({ members: next });
    },

    toggleLocalMute(did: Did): void {
      const member = memberOf(did);
      if (member) changeMember(did, { locallyMuted: !member.locallyMuted });
    },

    setMutedByHost(did: Did, mutedByHost: boolean): void {
      const member = memberOf(did);
      if (member && member.mutedByHost !== mutedByHost) changeMember(did, { mutedByHost });
    },

    setConferenceConn(conn: ConferenceState['conn']): void {
      if (conn !== conference.get().conn) change({ conn });
    },

    setConferenceNotice: (notice: ConferenceNotice | null): void => change({ notice }),

    setConferenceMinimized(minimized: boolean): void {
      if (minimized !== conference.get().minimized) change({ minimized });
    },

    setConferenceCameraFacing(
      meetingId: string,
      cameraFacing: ConferenceState['cameraFacing'],
    ): void {
      const state = conference.get();
      if (!meetingId || meetingId !== state.meetingId) return;
      if (cameraFacing !== state.cameraFacing) change({ cameraFacing });
    },
  };
}

const isHostedBySelf = ({ members, hostDid }: ConferenceState): boolean =>
  hostDid !== '' && members.some(({ isSelf, did }) => isSelf && did === hostDid);

/** Whether this user is in a meeting whose screen is closed. */
export const isMeetingHidden = (state: ConferenceState): boolean =>
  state.minimized && state.meetingId !== '' && !state.seededFromInvite;

const flagsOf = ({
  locallyMuted,
  mutedByHost,
  reconnecting,
  weak,
  mediaLost,
}: ConferenceMember) => ({
  locallyMuted,
  mutedByHost,
  reconnecting,
  weak,
  mediaLost,
});

export const {
  conferenceState,
  subscribeConference,
  beginConference,
  setConferenceSfu,
  markConferenceJoined,
  isHostingConference,
  noteInvited,
  endConference,
  upsertMember,
  removeMember,
  setSpeaking,
  toggleLocalMute,
  setMutedByHost,
  setConferenceConn,
  setConferenceNotice,
  setConferenceMinimized,
  setConferenceCameraFacing,
} = createConferenceStore({ pushLog, serverTimeNow });

export const useConference = (): ConferenceState =>
  useSyncExternalStore(subscribeConference, conferenceState);
