import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { MmsDistributor, Rekey } from '@/services/conference/keys/mms-distributor';
import { CALL_GROUP_MSG_TYPE, decodeCallSignal } from '@/services/relay/call-signal';
import {
  decodeGroupInvite,
  type GroupInviteRegistry,
  type GroupMeetingInvite,
  isGroupInviteType,
} from './group-invites';

export interface InboundMeetingMessage {
  messageType: number;
  raw: Uint8Array;
  /** As the relay's transport has established it. */
  verifiedSender: Did;
  /** Empty for what came to this identity alone. */
  groupId: string;
  ts: number;
}

export type OnGroupInvite = (
  invite: GroupMeetingInvite,
  originGroupId: string,
  inviterDid: Did,
) => void;

export interface InboundMeetingContext {
  invites: Pick<GroupInviteRegistry, 'upsert'>;
  /** Of the running meeting, if there is one that takes new keys. */
  distributor: Pick<MmsDistributor, 'applyInboundRekey'> | null;
  /** Makes it ring. */
  onInvite?: OnGroupInvite | undefined;
  /** For a key that came before its meeting was joined. Says whether anybody waited for it. */
  onEarlyRekey?:
    | ((sender: Did, rekey: Pick<Rekey, 'meetingId' | 'mms' | 'generation'>) => boolean)
    | undefined;
}

/** Takes what came over the relay about a group meeting. Fails for an invite whose host is no DID. */
export async function handleInboundMeetingMessage(
  { messageType, raw, verifiedSender, groupId }: InboundMeetingMessage,
  { invites, distributor, onInvite, onEarlyRekey }: InboundMeetingContext,
): Promise<void> {
  if (isGroupInviteType(messageType)) {
    const invite = decodeGroupInvite(messageType, raw);
    if (!invite) return;
    const origin = invite.groupId ?? groupId;
    invites.upsert(invite, origin);
    console.log('[conference-inbound] 收到群会议邀请', {
      meeting: invite.meetingId.slice(0, 8),
      group: origin || '(空)',
      rings: onInvite !== undefined,
    });
    onInvite?.(invite, origin, verifiedSender);
    return;
  }
  if (messageType !== CALL_GROUP_MSG_TYPE.GROUP_REKEY) {
    console.warn(`[conference-inbound] 不认识的群会议消息 type=${messageType},已忽略`);
    return;
  }

  const signal = decodeCallSignal(messageType, raw)?.signal;
  if (!signal?.mms?.length) {
    console.warn('[conference-inbound] 收到的 rekey 缺 MMS,已丢弃');
    return;
  }
  const { meetingId, mms, generation = 0, ts } = signal;
  if (distributor) {
    await distributor
      .applyInboundRekey(verifiedSender, { meetingId, mms, generation, ts }, new Uint8Array())
      .catch(logFailure('[conference-inbound] 应用 rekey 抛错:'));
  } else if (onEarlyRekey?.(verifiedSender, { meetingId, mms, generation })) {
    console.log(`[conference-inbound] 会议未装配,rekey 第 ${generation} 代已记入待处理邀请`);
  } else {
    console.warn('[conference-inbound] 收到 rekey 但会议未装配,已丢弃');
  }
}
