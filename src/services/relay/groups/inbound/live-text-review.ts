import { serverTimeNow } from '@/core/server-clock';
import { createSharedRuns } from '@/lib/shared-runs';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { cachedPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { isMutedIn, memberIn } from '@/services/relay/groups/group-members';
import { findRefused, findStored } from '@/services/relay/groups/outbound/group-store-search';

/**
 * The greatest age of a text for which the store is asked whether it has refused it. Stores delete
 * old messages, so a missing one wasn't necessarily refused.
 */
const OLDEST_MS = 24 * 3_600_000;
/**
 * The greatest number of texts for which the store is asked at once whether it has refused them: a
 * group's newest. People soon notice that they can't write any more, so older texts were probably
 * sent while they still could.
 */
const MOST_TEXTS = 50;
/**
 * This phone hides received texts that the store seems to have refused. This is how often it asks
 * whether the store has them after all.
 */
const LOOK_AGAIN_MS = 10 * 60_000;

type LiveTextReviewPorts = Pick<GroupFlowPorts, 'account' | 'chats' | 'groupStore'>;

/**
 * Hides live texts that the group's store has refused. The relay delivers what anybody writes to
 * a group, and this phone may learn late that somebody was muted or removed, or that the group was
 * dissolved. It then looks in the store for the last texts of everybody who can't write any more:
 *
 *     the store has the text ............... it stays
 *     the store has refused it ............. it is set aside, and returns if it arrives again
 *     the store's messages are all newer ... it stays, as the store may have deleted it
 *     no answer ............................ it stays until the next review
 *
 * A store can lie, so no text is deleted. Later reviews ask for the texts that are set aside, and
 * show those again that the store has after all.
 */
export function createLiveTextReview({ account, chats, groupStore }: LiveTextReviewPorts) {
  /**
   * Texts that stay in the chat, so later reviews don't ask the store whether it has refused them.
   */
  const kept = new Set<MessageRowId>();
  /**
   * This phone hides received texts that the store seems to have refused. This is when it last
   * asked whether the store has them after all, by conversation id.
   */
  const lookedAt = new Map<string, number>();
  const reviews = createSharedRuns<void>();

  async function mayAuthorSpeak(
    { did }: DeviceSession,
    { kind, groupId = '' }: Conversation,
  ): Promise<(message: ChatMessage) => boolean> {
    if (kind !== 'privacy') {
      const members = groupStore.getGroupMembers(groupId);
      return ({ fromMe, senderDid = '', ts }) => {
        const author = memberIn(members, fromMe ? did : senderDid);
        return author?.status === 'active' && !isMutedIn(groupStore, groupId, author, ts);
      };
    }
    const identity = await getGk(did, groupId);
    const members = identity ? cachedPrivacyRoster(groupId, identity) : [];
    const active = members.filter(({ status }) => status === 'active');
    const keys = new Set(active.map(({ signPub }) => signPub));
    return ({ senderSignPub = '' }) => keys.has(senderSignPub);
  }

  /**
   * This phone hides texts that the store seems to have refused. This function shows those again
   * that the store has after all.
   */
  async function returnStored(
    session: DeviceSession,
    groupId: string,
    { id: chat }: Conversation,
  ): Promise<void> {
    const now = serverTimeNow();
    if (now - (lookedAt.get(chat) ?? 0) < LOOK_AGAIN_MS) return;
    const aside = await chats.textsSetAside(chat);
    if (aside.length === 0) return;
    const texts = aside.flatMap(({ id, order }) => (order ? { ...order, id } : []));
    const stored = await findStored(session, groupId, texts);
    if (!account.sameAccount(session)) return;
    lookedAt.set(chat, now);
    const ids = stored.map(({ id }) => id);
    for (const id of ids) kept.add(id);
    await chats.returnTexts(chat, ids);
  }

  async function review(groupId: string, isOver: boolean): Promise<void> {
    const session = account.session();
    const conversation = chats.getConversation(chats.conversationIdForGroup(groupId) ?? '');
    if (!session || !conversation) return;
    await returnStored(session, groupId, conversation);
    const since = serverTimeNow() - OLDEST_MS;
    const mayStay = isOver ? () => false : await mayAuthorSpeak(session, conversation);
    const findSuspects = () =>
      (chats.getConversation(conversation.id)?.messages ?? []).flatMap((message) => {
        const { id, ts, order } = message;
        const isDue =
          ts > since && isFromElsewhere(message, conversation, session) && !mayStay(message);
        return isDue && order && !kept.has(id) ? { ...order, id } : [];
      });
    // While the store is being asked, the relay may deliver more texts that the store may have
    // refused, so the search is repeated until there are none.
    for (let texts = findSuspects(); texts.length > 0; texts = findSuspects()) {
      const refused = await findRefused(session, groupId, texts.slice(-MOST_TEXTS));
      if (!account.sameAccount(session)) return;
      for (const { id } of texts) if (!refused.some((text) => text.id === id)) kept.add(id);
      for (const { id } of refused) chats.setTextAside(conversation.id, id);
    }
  }

  /**
   * Hides texts in the group's chat that its store has refused. If `isOver`, the group was
   * dissolved or the user no longer belongs to it. Then everybody's texts are checked, because this
   * device can't tell until when each member could write.
   */
  return (groupId: string, isOver = false): Promise<void> =>
    reviews.run(`${account.session()?.did}:${groupId}:${isOver}`, () => review(groupId, isOver));
}

/**
 * Whether another device has sent the text, so that the store may have refused it without this
 * phone's knowledge. In private groups, the user's own texts look alike from all devices, so they
 * all count as sent by this phone.
 */
function isFromElsewhere(
  message: ChatMessage,
  { kind }: Conversation,
  { deviceId }: DeviceSession,
): boolean {
  const { fromMe, begunAs, order, status, system, meeting, call } = message;
  if (system || meeting || call) return false;
  const isSentHere = kind === 'privacy' || begunAs !== undefined || order?.dev === deviceId;
  return !fromMe || (!isSentHere && status !== 'sending' && status !== 'failed');
}
