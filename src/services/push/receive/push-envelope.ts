import { receivedUsername } from '@/lib/contacts/username-status';
import { canonicalDid, type Did } from '@/lib/did';
import { GROUP_NAME_MAX } from '@/lib/groups/group-name';
import { receivedName } from '@/lib/received-name';
import type { PushData } from '@/services/push/fcm-channel';
import type { MessageRef } from '@/services/wire/message-ref';

/** If a call's push is older than this, the phone doesn't ring. */
export const CALL_RINGING_TTL_MS = 60_000;

/**
 * Whether the invite to a call or meeting may be read from the push. If not, it is always fetched
 * from the store.
 */
const TAKES_CALLS_FROM_PUSHES: boolean = false;

const VERSION = '1';
const KINDS: Record<string, PushEnvelope['kind']> = { 1: 'msg', 2: 'call_audio', 3: 'call_video' };

/** The person who wrote or calls, as far as the push or this device knows them. */
export interface PushSender {
  did: Did;
  nickname?: string;
  username?: string;
  groupName?: string;
}

/**
 * The content of a push. It arrives as a map of texts, with long or short names:
 *
 *     v           "1"                        acct, a  the tag of the account that it is for
 *     kind, k     "1", "2", "3": see KINDS   ts, t    the time of the event, in milliseconds
 *     ref, r      the id of the message      s        the sender's DID, only its 32 hex digits
 *     d           a call's encrypted invite  sn su gn nickname, user name, name of the group
 */
export interface PushEnvelope {
  kind: 'msg' | 'call_audio' | 'call_video';
  ref: MessageRef;
  /** Empty if the push doesn't say for which account it is. */
  acct: string;
  /** When the message or call was sent. 0 if that isn't known. */
  ts: number;
  sender: PushSender | null;
  /**
   * The call's encrypted invite in base64. If it is empty, the app fetches the invite from the
   * store.
   */
  callPayload: string;
}

/** Returns null if the data is no valid push. Never fails. */
export function parsePushEnvelope(data: PushData | null | undefined): PushEnvelope | null {
  if (!data) {
    console.warn('[push] 下发体为空，丢弃');
    return null;
  }
  const either = (name: string, short: string) => data[name] || data[short] || '';
  const [kindText, ref] = [either('kind', 'k'), either('ref', 'r')];
  const kind = Object.hasOwn(KINDS, kindText) ? KINDS[kindText] : undefined;
  if (!kind || !ref) {
    const problems = [
      ...(kind ? [] : [`kind/k(收到 ${JSON.stringify(kindText)}，期望 1|2|3)`]),
      ...(ref ? [] : ['ref/r']),
    ].join(' / ');
    const keys = Object.keys(data).sort().join(', ');
    console.warn(`[push] 下发体字段不合法，丢弃：${problems}；实际收到的键=[${keys}]`);
    return null;
  }
  const version = data.v ?? '';
  if (version !== VERSION) {
    const versions = `收到 ${JSON.stringify(version)}，本端 ${VERSION}`;
    console.warn(`[push] 下发体版本不认识（${versions}），按已知字段解析`);
  }
  const ts = Number(data.ts ?? data.t);
  return {
    kind,
    ref,
    acct: either('acct', 'a'),
    ts: Number.isFinite(ts) ? ts : 0,
    sender: senderOf(data),
    callPayload: (TAKES_CALLS_FROM_PUSHES && data.d) || '',
  };
}

function senderOf({ s, sn, su, gn }: PushData): PushSender | null {
  if (!s || !/^[0-9a-f]{32}$/i.test(s)) return null;
  return {
    did: canonicalDid(s),
    nickname: receivedName(sn) || undefined,
    username: receivedUsername(su) || undefined,
    groupName: receivedName(gn, GROUP_NAME_MAX) || undefined,
  };
}

export const isCallKind = (kind: PushEnvelope['kind']): boolean => kind !== 'msg';

/**
 * Whether a call's push is too old for the phone to ring. One without a time never is, because
 * missing a call is worse than a late ring.
 */
export function isCallExpired({ ts }: PushEnvelope, now: number): boolean {
  if (ts > 0) return now - ts > CALL_RINGING_TTL_MS;
  console.warn('[push] 下发体缺少可用的 ts，跳过过期判断（按未过期处理）');
  return false;
}
