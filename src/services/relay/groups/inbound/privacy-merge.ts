import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { receivedMessageName } from '@/lib/received-values';
import { isBeforeVisibleFrom } from '@/services/groups/device-store/group-visible-from';
import {
  parseAnnouncementKey,
  parseGroupSystem,
  parseMeetingRecord,
} from '@/services/groups/wire/group-system-frames';
import type { PrivacyGroupItem } from '@/services/groups/wire/privacy-group-transport';
import { decodeOrLog } from '@/services/relay/dispatch/received-message';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupKeyFlows } from '@/services/relay/groups/keys/group-key-flows';
import { decodeEdit, decodeReaction } from '@/services/relay/message-changes';
import { UNKNOWN_MSG_TYPE } from '@/services/store/message-type-names';
import { MSG_TYPE } from '@/services/wire/message-types';
import { absorbGroupHlc, absorbOwnSeq } from './group-clock';

/**
 * Adds a member's message to the chat of a private group, and applies edits and reactions there.
 */
export function createPrivacyMerge(
  { chats, groupStore }: Pick<GroupFlowPorts, 'chats' | 'groupStore'>,
  keys: Pick<GroupKeyFlows, 'takePrivacyAnnouncementKey'>,
) {
  /** Applies an edit if its sender also wrote the edited message. */
  function applyEdit({ rawGroupId, raw, senderSignPubHex, order }: PrivacyGroupItem): void {
    const log = logFailure('[merge] 隐私群 EDIT 解析失败:');
    const edit = decodeOrLog(() => decodeEdit(raw, { hlc: order }), log);
    if (edit?.anchor.deviceHex !== order.dev) return;
    const { anchor, text, editedAt, preview } = edit;
    const id = receivedMessageName(`${senderSignPubHex}:${anchor.seq}`);
    if (!id) return;
    const editor = { deviceHex: senderSignPubHex, privacy: true };
    chats.applyIncomingGroupEdit(rawGroupId, id, text, editedAt, editor, preview);
  }

  function applyReaction({ rawGroupId, raw, fromMe, senderSignPubHex }: PrivacyGroupItem): void {
    const log = logFailure('[merge] 隐私群 REACTION 解析失败:');
    const reaction = decodeOrLog(() => decodeReaction(raw), log);
    if (!reaction) return;
    const { id, emoji, change } = reaction;
    const actor = fromMe ? 'me' : senderSignPubHex;
    chats.applyIncomingGroupReaction(rawGroupId, id, actor, emoji, change);
  }

  async function mergeText(item: PrivacyGroupItem, isLive: boolean): Promise<void> {
    const { rawGroupId: groupId, id, text, ts, order, senderSignPubHex, pseudonym, fromMe } = item;
    const announcementKey = parseAnnouncementKey(text);
    if (announcementKey) {
      const log = logFailure('[announce] 收公告钥失败:');
      return keys.takePrivacyAnnouncementKey(groupId, announcementKey).catch(log);
    }
    // Private groups have neither system lines nor meeting records, so these are forged.
    if (parseGroupSystem(text) !== null || parseMeetingRecord(text)) return;
    const author = { senderSignPub: senderSignPubHex, pseudonym, fromMe };
    chats.appendIncomingGroupMessage(groupId, { id, text, ts, order, ...author, isLive });
  }

  return async function mergeGroupPrivacy(
    self: Did,
    item: PrivacyGroupItem,
    isLive: boolean,
  ): Promise<void> {
    const { rawGroupId: groupId, messageType, ts, id } = item;
    absorbGroupHlc(item);
    absorbOwnSeq(self, item);
    // If the user has left the group meanwhile, the message would bring the conversation back.
    if (!groupStore.getMyGroup(groupId) || isBeforeVisibleFrom(groupId, ts)) return;
    if (messageType === MSG_TYPE.EDIT) applyEdit(item);
    else if (messageType === MSG_TYPE.REACTION) applyReaction(item);
    else if (messageType === UNKNOWN_MSG_TYPE) {
      console.warn('[merge] 隐私群消息类型未知,已丢弃 id=', id);
    } else await mergeText(item, isLive);
  };
}
