import { bytesToHex } from '@noble/hashes/utils.js';
import { canonicalDid, type Did } from '@/lib/did';
import type { CallSignal } from '@/services/relay/call-signal';
import type { InviteWindow } from '@/services/wire/gen/signal-v1-meeting';

const MMS_LENGTH = 32;
const HOST_DID_LENGTH = 16;

/** Everything needed to enter a group meeting. Encrypted for each device of the invitee. */
export interface GroupMeetingInvite {
  /** In base64url. */
  meetingId: string;
  mediaType: 'audio' | 'video';
  sfuWsUrl: string;
  sfuPeerId: string;
  sfuApiUrl?: string;
  /** The meeting's secret, from which all media keys are derived. */
  mms: Uint8Array;
  generation: number;
  hostDid: Did;
  /** When the invite was sent, in server time. */
  ts: number;
  /** The meeting's group. Missing if the inviter didn't choose the invitee from its members. */
  groupId?: string;
  instanceId?: Uint8Array;
  inviteWindow?: InviteWindow;
}

/**
 * Checks a received invite to a group meeting. Returns undefined if it can't lead into a meeting.
 * The log says why.
 */
export function readGroupInvite({
  mediaType = 'audio',
  signal,
}: Pick<CallSignal, 'mediaType' | 'signal'>): GroupMeetingInvite | undefined {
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
  if (hostDid.length !== HOST_DID_LENGTH) {
    console.warn(`[group-invite] 邀请里的主持人长度不对(${hostDid.length}B,应 16B),已丢弃`);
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

/** What `conference-sessions` needs to open or close the meeting of an invite. */
export const meetingOf = ({ meetingId, sfuApiUrl, sfuPeerId }: GroupMeetingInvite) => ({
  meetingId,
  apiUrl: sfuApiUrl ?? '',
  peerId: sfuPeerId,
});

const NOTHING = new Uint8Array();
