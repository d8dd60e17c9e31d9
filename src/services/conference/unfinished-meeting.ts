import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { CALL_LOSS_TIMEOUT_MS } from '@/services/call-media/network-health';
import type { MeetingRecord } from '@/services/chat/chat-records';
import type { MeetingChannel } from '@/services/meeting/meeting-channel';
import { decodeCallSignal, encodeCallSignal } from '@/services/relay/call-signal';
import { CALL_GROUP_MSG_TYPE } from '@/services/wire/message-types';
import { secureGet, secureRemove, secureSet } from '@/state/persist';
import { conferenceRuntime } from './conference-runtime';
import type { ConferenceState } from './conference-store';
import type { ConferenceRuntime } from './create-conference-runtime';
import type { TellGroup } from './create-tell-group';
import { type GroupMeetingInvite, readGroupInvite } from './invites/group-invites';
import type { LeftMeeting } from './invites/meeting-return';
import { tellGroup } from './tell-group';

/**
 * How often this device saves that it is still in the meeting. After a crash, that tells when the
 * meeting ended.
 */
const NOTED_EVERY_MS = 30_000;

interface Meeting
  extends Pick<ConferenceState, 'meetingId' | 'groupId' | 'hostDid' | 'mediaType'>,
    Partial<Pick<ConferenceState, 'inviterDid' | 'invited'>> {
  startedAt: number;
  /**
   * The highest number of people at the same time, because at the end often only the host is left.
   */
  participants: number;
  /** When this device was last known to be in the meeting. */
  seenAt: number;
  /** What this device needs to enter again, in hex. Missing once the meeting is over. */
  admission?: string;
}

interface UnfinishedMeetingPorts {
  /** Where the running meeting and its secret are saved. This must be a secure store. */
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
  tellGroup: TellGroup;
  serverTimeNow(): number;
}

/**
 * Brings the user back into the meeting if only the page was reloaded, and otherwise leaves it.
 * Resolves to whether the user returns.
 */
type ReturnTo = (left: LeftMeeting) => Promise<boolean>;

export type UnfinishedMeeting = ReturnType<typeof createUnfinishedMeeting>;

/**
 * Saves the meeting that this device is in, in case the app ends before the meeting does. A group's
 * meeting ends for everybody when its host leaves, and only the host then tells the group:
 *
 *   in it ── the user leaves, or it ends ───────────────┐
 *     └── the app starts anew ── there is no way back ──┴─► the host tells the group ──► forgotten
 *                            └── its page was reloaded ──► in it
 */
export function createUnfinishedMeeting(ports: UnfinishedMeetingPorts) {
  const { storage, tellGroup } = ports;
  const inTurn = createQueue();
  let noted: Meeting | null = null;

  const save = (owner: Did, meeting: Meeting): Promise<void> =>
    inTurn(() => storage.set(keyOf(owner), JSON.stringify(meeting)));

  async function load(owner: Did): Promise<Meeting | null> {
    const text = await inTurn(() => storage.get(keyOf(owner)));
    return text ? JSON.parse(text) : null;
  }

  /**
   * When the meeting was last known to run. Usually that is now, but a laptop may have slept
   * through the meeting's end: then it is the time of the server's last answer.
   */
  function lastSeenAt(): number {
    const now = ports.serverTimeNow();
    const heardAt = ports.conferenceRuntime()?.session.channel.lastHeardAt() ?? now;
    return now - heardAt > CALL_LOSS_TIMEOUT_MS ? heardAt : now;
  }

  const meetingOf = (state: ConferenceState): Meeting => ({
    meetingId: state.meetingId,
    groupId: state.groupId,
    hostDid: state.hostDid,
    inviterDid: state.inviterDid,
    invited: state.invited,
    mediaType: state.mediaType,
    startedAt: state.startedAt,
    participants: Math.max(
      state.members.length,
      noted?.meetingId === state.meetingId ? noted.participants : 0,
    ),
    seenAt: lastSeenAt(),
  });

  /**
   * Tells the group that the meeting is over, if this user was its host. If that fails, the next
   * start of the app tries again.
   */
  async function finish(owner: Did, meeting: Meeting): Promise<void> {
    const record = recordOf(owner, meeting);
    const isTold = !record || (await tellGroup(meeting.groupId, record));
    // While this device told the group that the meeting is over, the user may have joined another
    // one. That one is saved under the same key, so it must not be removed.
    if (isTold && !noted) await inTurn(() => storage.remove(keyOf(owner)));
  }

  return {
    /** Saves the meeting that this device has joined. Call this with each change of its state. */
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

    /**
     * Removes the saved meeting. If this user was the host, the group is first told that the
     * meeting has ended. Call this with the last state when the meeting is over for this device.
     */
    async end(state: ConferenceState): Promise<void> {
      const owner = ownerOf(state);
      const meeting = meetingOf(state);
      noted = null;
      if (!owner) return;
      const failed = logFailure('[conference] end of the meeting not saved:');
      if (recordOf(owner, meeting)) await save(owner, meeting).catch(failed);
      await finish(owner, meeting);
    },

    /**
     * After a sign-in, lets `returnTo` bring the user back into the meeting that this device was in
     * when the app ended. If it doesn't, the user counts as having left the meeting.
     */
    async resumeMeeting(owner: Did, returnTo: ReturnTo): Promise<void> {
      const meeting = await load(owner).catch(nothingIfDamaged);
      if (!meeting) return;
      const { groupId: originGroupId, hostDid, inviterDid = hostDid, invited = [] } = meeting;
      const invite = readAdmission(meeting);
      // If the meeting can't be reached now, it is treated as if the user had left.
      const failed = logFailure('[conference] no way back into the meeting:');
      const left = invite && { invite, originGroupId, inviterDid, invited };
      const isBack = left && (await returnTo(left).catch(failed));
      if (!isBack) await finish(owner, meeting);
    },
  };
}

const keyOf = (owner: Did): string => `conference.unfinished.v1.${bodyOf(owner)}`;

const ownerOf = ({ members }: ConferenceState): Did | undefined =>
  members.find(({ isSelf }) => isSelf)?.did;

/**
 * The message that tells the group of the meeting's end. Null unless this user was the host of a
 * meeting in a group, because such a meeting ends when the host leaves.
 */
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
  ...{ conferenceRuntime, tellGroup, serverTimeNow },
});
