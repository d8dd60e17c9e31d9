import { serverTimeNow } from '@/core/server-clock';
import { bodyOf } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { isSentNotice } from '@/services/chat-list/retranslate-system';
import { isBeforeVisibleFrom } from '@/services/groups/device-store/group-visible-from';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { parseGroupSystem, parseMeetingRecord } from '@/services/groups/wire/group-system-frames';
import type { NormalGroupItem } from '@/services/groups/wire/group-transport';
import { isAnyCallMessageType, isCallMessageType } from '@/services/relay/call-signal';
import { decodeOrLog } from '@/services/relay/dispatch/received-message';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { isMutedIn } from '@/services/relay/groups/group-members';
import { meetingRow } from '@/services/relay/groups/meeting-row';
import { decodeEdit, decodeReaction } from '@/services/relay/message-changes';
import { UNKNOWN_MSG_TYPE } from '@/services/store/message-type-names';
import { MSG_TYPE } from '@/services/wire/message-types';
import { absorbGroupHlc } from './group-clock';
import { createSilencedTexts } from './silenced-texts';
import { isToldAlready } from './told-lines';

/**
 * Where a group's message came from. "waku": live from the relay, checked by nobody. "store": from
 * a store, which keeps only what members sent.
 */
export type GroupSource = 'waku' | 'store';

/**
 * What became of a message. "muted": it was left out, because its sender was muted as far as this
 * phone knows.
 */
type Merged = 'done' | 'muted';

export interface NormalMergePorts
  extends Pick<
    GroupFlowPorts,
    | 'account'
    | 'chats'
    | 'chatStore'
    | 'groupStore'
    | 'normalGroups'
    | 'calls'
    | 'lookUpNameForOthers'
  > {
  /** Fetches the group's new name or avatar after a system line has told of a change. */
  followNews(groupId: string): Promise<void>;
}

/**
 * Adds a member's message to the chat of a normal group, and applies edits and reactions there.
 * Fails for a call signal while the code for calls isn't ready, and for a stored text while the
 * store doesn't say whether its sender is still muted.
 */
export function createNormalMerge({
  account,
  chats,
  chatStore,
  groupStore,
  normalGroups,
  calls,
  lookUpNameForOthers,
  followNews,
}: NormalMergePorts) {
  const isSilenced = createSilencedTexts({ account, groupStore, normalGroups });

  function applyEdit({ rawGroupId, raw, order, senderDid }: NormalGroupItem): void {
    const log = logFailure('[merge] 群 EDIT 解析失败:');
    const edit = decodeOrLog(() => decodeEdit(raw, { hlc: order }), log);
    if (!edit) return;
    const { id, anchor, text, editedAt, preview } = edit;
    const editor = { did: senderDid, deviceHex: anchor.deviceHex };
    chats.applyIncomingGroupEdit(rawGroupId, id, text, editedAt, editor, preview);
  }

  function applyReaction({ rawGroupId, raw, fromMe, senderDid }: NormalGroupItem): void {
    const log = logFailure('[merge] 群 REACTION 解析失败:');
    const reaction = decodeOrLog(() => decodeReaction(raw), log);
    if (!reaction) return;
    const { id, emoji, change } = reaction;
    const actor = fromMe ? 'me' : senderDid;
    chats.applyIncomingGroupReaction(rawGroupId, id, actor, emoji, change);
  }

  async function mergeCall(item: NormalGroupItem, source: GroupSource): Promise<void> {
    const session = account.session();
    if (!session) throw new Error('[call-ingress] group event arrived without an active account');
    const { rawGroupId: groupId, id: ref, messageType, raw, fromMe, senderDid } = item;
    if (isCallMessageType(messageType)) {
      // A one-to-one call in a group would let all members' phones ring at once.
      return console.warn('[merge] 群里不收一对一呼叫信令,已丢弃 id=', ref);
    }
    const origin = { peerDid: senderDid, fromSelf: fromMe, groupId };
    const context = { accountDid: session.did, ref, source, receivedAt: serverTimeNow() };
    await calls.handleInboundSettled({ messageType, plaintext: raw, ...origin, context });
  }

  async function mergeLine(groupId: string, line: Line): Promise<void> {
    const session = account.session();
    const ports = { chats, lookUpNameForOthers };
    if (!session || (await isToldAlready(ports, groupId, line, session.did))) return;
    // While `isToldAlready` looked for this news in the chat, the user may have left the group, or
    // another identity may have signed in.
    if (!account.sameAccount(session) || !groupStore.getMyGroup(groupId)) return;
    chats.appendIncomingGroupMessage(groupId, { ...line, system: true });
    void followNews(groupId);
  }

  async function mergeText(
    item: NormalGroupItem,
    { role }: Speaker,
    source: GroupSource,
  ): Promise<void> {
    const { rawGroupId: groupId, id, text, ts, order, senderDid, fromMe } = item;
    const place = { id, ts, order };
    const meeting = parseMeetingRecord(text);
    const line = parseGroupSystem(text);
    const isNotice = line !== null && isSentNotice(line);
    // Drops a meeting's record that isn't from its host, and a notice that isn't from the group's
    // owner, because every member could send one.
    const isForged = meeting
      ? bodyOf(meeting.hostDid) !== bodyOf(senderDid)
      : isNotice && role !== 'owner';
    if (isForged) console.warn('[merge] 发送者无权发此群系统消息,已丢弃 id=', id);
    else if (meeting) {
      if (meeting.kind === 'ended') chatStore.notifyMeetingEnded(groupId);
      chats.appendIncomingGroupMessage(groupId, meetingRow({ ...place, fromMe }, meeting));
    } else if (isNotice) {
      await mergeLine(groupId, { ...place, text: line });
    } else {
      const author = { senderDid, fromMe, isLive: source === 'waku' };
      chats.appendIncomingGroupMessage(groupId, { ...place, text: line ?? text, ...author });
    }
  }

  return async function mergeGroup(
    item: NormalGroupItem,
    sender: Speaker,
    source: GroupSource,
  ): Promise<Merged> {
    const { rawGroupId: groupId, messageType, ts, id, senderDid } = item;
    const { role } = sender;
    // If the user has left the group meanwhile, the message would bring the conversation back.
    if (!groupStore.getMyGroup(groupId) || isBeforeVisibleFrom(groupId, ts)) return 'done';
    absorbGroupHlc(item);
    if (messageType === MSG_TYPE.EDIT) applyEdit(item);
    else if (messageType === MSG_TYPE.REACTION) applyReaction(item);
    else if (messageType === UNKNOWN_MSG_TYPE)
      console.warn('[merge] 群消息类型未知,已丢弃 id=', id);
    // A live text is left out if its sender is muted now. A stored one may be older than the mute,
    // so `isSilenced` compares the times.
    else if (source === 'waku' && isMutedIn(groupStore, groupId, sender)) return 'muted';
    else if (source === 'store' && (await isSilenced({ groupId, senderDid, role, ts }))) {
      return 'muted';
    } else if (isAnyCallMessageType(messageType)) await mergeCall(item, source);
    else await mergeText(item, sender, source);
    return 'done';
  };
}

type Speaker = Pick<GroupMember, 'role' | 'muteUntil'>;
type Line = Pick<NormalGroupItem, 'id' | 'text' | 'ts' | 'order'>;
