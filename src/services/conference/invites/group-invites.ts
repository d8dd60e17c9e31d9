import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { t } from '@/i18n/i18n';
import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { isMeetingId } from '@/services/meeting/meeting-join';
import {
  CALL_GROUP_MSG_TYPE,
  decodeCallSignal,
  encodeCallSignal,
  mediaTypeOf,
} from '@/services/relay/call-signal';
import type { InviteWindow } from '@/services/wire/gen/signal-v1-meeting';

const MMS_LENGTH = 32;

/** All that it takes to enter a group meeting. It travels sealed to each device of the invitee. */
export interface GroupMeetingInvite {
  /** In base64url. */
  meetingId: string;
  /** Not in the payload: there is a message type for each. */
  mediaType: 'audio' | 'video';
  sfuWsUrl: string;
  sfuPeerId: string;
  sfuApiUrl?: string;
  /** The secret that all media keys of the meeting come from. */
  mms: Uint8Array;
  generation: number;
  hostDid: Did;
  /** In server time. */
  ts: number;
  /** Only for an invitee who is a member of that group. */
  groupId?: string;
  instanceId?: Uint8Array;
  inviteWindow?: InviteWindow;
}

export interface GroupInviteEntry {
  payload: GroupMeetingInvite;
  /** "ongoing", "ended", or what else its owner makes of it. */
  state: string;
  /** Empty when the invite came from no group. */
  originGroupAddr: string;
}

/** Why somebody can't join now. */
export type JoinBlock =
  | { kind: 'already-in-this' | 'meeting-ended' | 'no-mms' }
  | { kind: 'in-another-meeting'; currentMeetingId: string };

/** Fails for a meeting that nobody could join. */
export function encodeGroupInvite(invite: Omit<GroupMeetingInvite, 'mediaType'>): Uint8Array {
  const { meetingId, ts, sfuWsUrl, sfuPeerId, sfuApiUrl, mms, generation } = invite;
  if (!isMeetingId(meetingId)) {
    throw new Error(`[group-invite] meetingId 形式非法(需 22 位 base64url):${meetingId}`);
  }
  if (mms.length !== MMS_LENGTH) {
    throw new Error(`[group-invite] MMS 必须 32 字节,实际 ${mms.length}`);
  }
  const { groupId, instanceId, inviteWindow } = invite;
  return encodeCallSignal({
    ...{ meetingId, ts, sfuWsUrl, sfuPeerId, mms, generation },
    hostDid: hexToBytes(bodyOf(canonicalDid(invite.hostDid))),
    ...(sfuApiUrl && { sfuApiUrl }),
    ...(groupId && { groupId }),
    ...(instanceId && { instanceId }),
    ...(inviteWindow && { inviteWindow }),
  });
}

export const inviteMessageType = (mediaType: GroupMeetingInvite['mediaType']): number =>
  mediaType === 'video'
    ? CALL_GROUP_MSG_TYPE.GROUP_INVITE_VIDEO
    : CALL_GROUP_MSG_TYPE.GROUP_INVITE_AUDIO;

export const isGroupInviteType = (messageType: number): boolean =>
  messageType === CALL_GROUP_MSG_TYPE.GROUP_INVITE_AUDIO ||
  messageType === CALL_GROUP_MSG_TYPE.GROUP_INVITE_VIDEO;

/**
 * Nothing, and a line in the log, for an invite that can't lead into a meeting. Fails when the host
 * is no DID.
 */
export function decodeGroupInvite(
  messageType: number,
  payload: Uint8Array,
): GroupMeetingInvite | undefined {
  const mediaType = mediaTypeOf(messageType);
  if (!isGroupInviteType(messageType) || !mediaType) return undefined;
  const signal = decodeCallSignal(messageType, payload)?.signal;
  if (!signal) return undefined;

  const { sfuWsUrl = '', sfuPeerId = '', mms = NOTHING, hostDid = NOTHING } = signal;
  const required = { sfuWsUrl, sfuPeerId, mms, hostDid };
  const missing = Object.entries(required).filter(([, value]) => value.length === 0);
  if (missing.length > 0) {
    const names = missing.map(([name]) => name).join(',');
    console.warn(`[group-invite] 邀请缺必填项(${names}),已丢弃 —— 点下去必然失败,不如不渲染`);
    return undefined;
  }
  if (mms.length !== MMS_LENGTH) {
    console.warn(`[group-invite] 邀请里的 MMS 长度不对(${mms.length}B,应 32B),已丢弃`);
    return undefined;
  }

  const { meetingId, ts, generation = 0, groupId, sfuApiUrl, instanceId, inviteWindow } = signal;
  return {
    ...{ meetingId, mediaType, sfuWsUrl, sfuPeerId, mms, generation, ts },
    hostDid: canonicalDid(bytesToHex(hostDid)),
    ...(groupId && { groupId }),
    ...(sfuApiUrl && { sfuApiUrl }),
    ...(instanceId && { instanceId }),
    ...(inviteWindow && { inviteWindow }),
  };
}

export type GroupInviteRegistry = ReturnType<typeof createGroupInviteRegistry>;

/** The invites that came, by meeting. */
export function createGroupInviteRegistry() {
  const byMeeting = new Map<string, GroupInviteEntry>();

  return {
    /** The first invite of a meeting stays. */
    upsert(payload: GroupMeetingInvite, originGroupAddr: string): GroupInviteEntry {
      const known = byMeeting.get(payload.meetingId);
      if (known) return known;
      const entry = { payload, state: 'ongoing', originGroupAddr };
      byMeeting.set(payload.meetingId, entry);
      return entry;
    },

    get: (meetingId: string): GroupInviteEntry | undefined => byMeeting.get(meetingId),

    /** The newest first. */
    listByGroup: (groupAddr: string): GroupInviteEntry[] =>
      [...byMeeting.values()]
        .filter(({ originGroupAddr }) => originGroupAddr === groupAddr)
        .sort((a, b) => b.payload.ts - a.payload.ts),

    setState(meetingId: string, state: string): void {
      const entry = byMeeting.get(meetingId);
      if (entry) entry.state = state;
    },

    dropGroup(groupAddr: string): void {
      for (const [meetingId, { originGroupAddr }] of byMeeting) {
        if (originGroupAddr === groupAddr) byMeeting.delete(meetingId);
      }
    },

    clear: (): void => byMeeting.clear(),
    size: (): number => byMeeting.size,
  };
}

/** Nothing when joining may go on. */
export function checkJoin(request: {
  /** Empty outside a meeting. */
  currentMeetingId: string;
  meetingId: string;
  entry: GroupInviteEntry | undefined;
  /** Whether this device holds the meeting's secret. */
  hasMms: boolean;
}): JoinBlock | undefined {
  const { currentMeetingId, meetingId, entry, hasMms } = request;
  if (currentMeetingId === meetingId) return { kind: 'already-in-this' };
  if (currentMeetingId) return { kind: 'in-another-meeting', currentMeetingId };
  if (entry?.state === 'ended') return { kind: 'meeting-ended' };
  return hasMms ? undefined : { kind: 'no-mms' };
}

/** Who wanted to join a meeting found an empty room: it is long over. */
export const isStaleInvite = (entry: { intent: string; roomExisted: boolean }): boolean =>
  entry.intent === 'join' && !entry.roomExisted;

/** Empty where there is nothing to say. */
export function joinBlockMessage({ kind }: JoinBlock): string | undefined {
  switch (kind) {
    case 'already-in-this':
      return '';
    case 'in-another-meeting':
      return t('你正在另一个会议中,请先离开');
    case 'meeting-ended':
      return t('该会议可能已结束');
    case 'no-mms':
      return t('暂无权限参会,请让主持人重新邀请你');
    default:
      return undefined;
  }
}

const NOTHING = new Uint8Array();
