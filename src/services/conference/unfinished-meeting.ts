import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { pause } from '@/lib/wait';
import { CALL_LOSS_TIMEOUT_MS } from '@/services/call-media/network-health';
import type { MeetingRecord } from '@/services/chat/chat-records';
import type { MeetingChannel } from '@/services/meeting/meeting-channel';
import { decodeCallSignal, encodeCallSignal } from '@/services/relay/call-signal';
import { CALL_GROUP_MSG_TYPE } from '@/services/wire/message-types';
import { broadcastGroupMeetingRecord } from '@/state/chats';
import { getMyGroup, isMyGroupsReady } from '@/state/groups';
import { identityContext } from '@/state/identity-context';
import { secureGet, secureRemove, secureSet } from '@/state/persist';
import { conferenceRuntime } from './conference-runtime';
import type { ConferenceState } from './conference-store';
import type { ConferenceRuntime } from './create-conference-runtime';
import { type GroupMeetingInvite, readGroupInvite } from './invites/group-invites';

/** So often it is noted that the meeting still goes on. */
const NOTED_EVERY_MS = 30_000;

/** The app may only just have started. */
const TELL_ATTEMPTS = 10;
const TELL_PAUSE_MS = 3000;

interface Meeting extends Pick<ConferenceState, 'meetingId' | 'groupId' | 'hostDid' | 'mediaType'> {
  startedAt: number;
  /** The most that were in it at once. The host often is the last to go. */
  participants: number;
  /** When this device was last known to be in it. */
  seenAt: number;
  /** In hex, what it takes to enter again. Missing once it is over. */
  admission?: string;
}

interface UnfinishedMeetingPorts {
  /** Among other things it keeps the secret of the meeting. */
  storage: {
    get(key: string): Promise<string | null>;
    set(key: string, text: string): Promise<void>;
    remove(key: string): Promise<void>;
  };
  conferenceRuntime():
    | (Pick<ConferenceRuntime, 'admission'> & {
        session: { channel: Pick<MeetingChannel, 'lastHeardAt'> };
      })
    | null;
  /** Empty when nobody is. */
  signedInDid(): Did;
  /** Whether it went out. */
  broadcastGroupMeetingRecord(groupId: string, meeting: MeetingRecord): Promise<boolean>;
  /** Whether this identity was in it, and no longer is. */
  isGroupGone(groupId: string): boolean;
  serverTimeNow(): number;
  sleep?(ms: number): Promise<void>;
}

/** Says whether it leads back into the meeting. */
type ReturnTo = (invite: GroupMeetingInvite, groupId: string) => Promise<boolean>;

export type UnfinishedMeeting = ReturnType<typeof createUnfinishedMeeting>;

/**
 * Remembers the meeting of this device, which may outlast the app:
 *
 *   in it ── left, or over ─────────────────────────────┐
 *     └── the app starts anew ── there is no way back ──┴─► the host tells the group ──► forgotten
 *                            └── its page was reloaded ──► in it
 */
export function createUnfinishedMeeting(ports: UnfinishedMeetingPorts) {
  const { storage, signedInDid, sleep = pause } = ports;
  const inTurn = createQueue();
  let noted: Meeting | null = null;

  const save = (owner: Did, meeting: Meeting): Promise<void> =>
    inTurn(() => storage.set(keyOf(owner), JSON.stringify(meeting)));

  async function load(owner: Did): Promise<Meeting | null> {
    const text = await inTurn(() => storage.get(keyOf(owner)));
    return text ? JSON.parse(text) : null;
  }

  /** A laptop may have slept through the end of the meeting, and have woken only now. */
  function lastSeenAt(): number {
    const now = ports.serverTimeNow();
    const heardAt = ports.conferenceRuntime()?.session.channel.lastHeardAt() ?? now;
    return now - heardAt > CALL_LOSS_TIMEOUT_MS ? heardAt : now;
  }

  const meetingOf = (state: ConferenceState): Meeting => ({
    meetingId: state.meetingId,
    groupId: state.groupId,
    hostDid: state.hostDid,
    mediaType: state.mediaType,
    startedAt: state.startedAt,
    participants: Math.max(
      state.members.length,
      noted?.meetingId === state.meetingId ? noted.participants : 0,
    ),
    seenAt: lastSeenAt(),
  });

  /** Whether everybody knows that it is over. */
  async function tell(owner: Did, meeting: Meeting): Promise<boolean> {
    const record = recordOf(owner, meeting);
    if (!record) return true;
    for (let attempt = 1; attempt <= TELL_ATTEMPTS; attempt += 1) {
      if (signedInDid() !== owner) return false;
      if (ports.isGroupGone(meeting.groupId)) return true;
      if (await ports.broadcastGroupMeetingRecord(meeting.groupId, record)) return true;
      await sleep(TELL_PAUSE_MS);
    }
    return false;
  }

  /** What can't be told now is told when the app starts again. */
  async function finish(owner: Did, meeting: Meeting): Promise<void> {
    const isTold = await tell(owner, meeting);
    // By now there may be another one.
    if (isTold && !noted) await inTurn(() => storage.remove(keyOf(owner)));
  }

  return {
    /** To be called with every change of a meeting that this device has joined. */
    note(state: ConferenceState): void {
      const meeting = meetingOf(state);
      const isKnown =
        noted?.meetingId === meeting.meetingId &&
        noted.participants === meeting.participants &&
        meeting.seenAt - noted.seenAt < NOTED_EVERY_MS;
      const owner = ownerOf(state);
      const admission = isKnown || !owner ? null : ports.conferenceRuntime()?.admission();
      if (!owner || !admission) return;
      const ts = meeting.startedAt;
      noted = { ...meeting, admission: bytesToHex(encodeCallSignal({ ...admission, ts })) };
      save(owner, noted).catch(logFailure('[conference] unfinished meeting not saved:'));
    },

    /** The meeting is over for this device. Takes its last state. */
    async end(state: ConferenceState): Promise<void> {
      const owner = ownerOf(state);
      const meeting = meetingOf(state);
      noted = null;
      if (!owner) return;
      const failed = logFailure('[conference] end of the meeting not saved:');
      if (recordOf(owner, meeting)) await save(owner, meeting).catch(failed);
      await finish(owner, meeting);
    },

    /** For whoever has signed in. */
    async resumeMeeting(owner: Did, returnTo: ReturnTo): Promise<void> {
      const meeting = await load(owner).catch(nothingIfDamaged);
      if (!meeting) return;
      const invite = readAdmission(meeting);
      // Whoever can't reach it in time has left it.
      const failed = logFailure('[conference] no way back into the meeting:');
      const isBack = invite && (await returnTo(invite, meeting.groupId).catch(failed));
      if (!isBack) await finish(owner, meeting);
    },
  };
}

const keyOf = (owner: Did): string => `conference.unfinished.v1.${bodyOf(owner)}`;

const ownerOf = ({ members }: ConferenceState): Did | undefined =>
  members.find(({ isSelf }) => isSelf)?.did;

/** Of the host's meeting in a group, which ends with the host's leaving. */
function recordOf(owner: Did, meeting: Meeting): MeetingRecord | null {
  const { hostDid, groupId, startedAt, seenAt, participants, mediaType } = meeting;
  if (hostDid !== owner || !groupId || !startedAt) return null;
  const durationSec = Math.max(0, Math.round((seenAt - startedAt) / 1000));
  return { kind: 'ended', hostDid, durationSec, participants, mediaType };
}

function readAdmission({ admission, mediaType }: Meeting): GroupMeetingInvite | undefined {
  if (!admission) return undefined;
  const { GROUP_INVITE_AUDIO } = CALL_GROUP_MSG_TYPE;
  const decoded = decodeCallSignal(GROUP_INVITE_AUDIO, hexToBytes(admission));
  return decoded && readGroupInvite({ ...decoded, mediaType });
}

export const unfinishedMeeting = createUnfinishedMeeting({
  storage: { get: secureGet, set: secureSet, remove: secureRemove },
  ...{ conferenceRuntime, broadcastGroupMeetingRecord, serverTimeNow },
  signedInDid: () => identityContext.auth().did,
  isGroupGone: (groupId) => isMyGroupsReady() && !getMyGroup(groupId),
});
