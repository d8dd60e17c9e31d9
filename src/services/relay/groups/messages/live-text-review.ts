import { serverTimeNow } from '@/core/server-time';
import { createSharedRuns } from '@/lib/shared-runs';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
} from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { cachedPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import { isMutedIn, memberIn } from './group-members';

/** Stores forget in time, and what is gone there wasn't refused. */
const OLDEST_MS = 24 * 3_600_000;
/** Whoever is silenced soon finds out, so that only their last texts can have come too late. */
const MOST_TEXTS = 50;

interface LiveTextReviewPorts extends Pick<GroupFlowPorts, 'account' | 'chats' | 'groupStore'> {
  /** Those of the texts that the store has never kept. Fails when it doesn't tell. */
  findRefused<Text extends MessageOrder>(
    session: DeviceSession,
    groupId: string,
    texts: readonly Text[],
  ): Promise<readonly Text[]>;
}

/**
 * The relay hands out what anybody writes to a group. Until this phone has heard that somebody was muted or
 * removed, or the group dissolved, it shows texts that their store refuses, and that nobody else will ever
 * see. So their last ones are held against the store once it has heard:
 *
 *     kept .............. stays
 *     refused ........... goes; sent again, it comes back
 *     forgotten ......... stays, as it may have been kept
 *     no answer ......... stays until the next review
 */
export function createLiveTextReview({
  account,
  chats,
  groupStore,
  findRefused,
}: LiveTextReviewPorts) {
  /** Texts that needn't be asked for again. */
  const kept = new Set<MessageRowId>();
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

  async function review(groupId: string, isOver: boolean): Promise<void> {
    const session = account.session();
    const conversation = chats.getConversation(chats.conversationIdForGroup(groupId) ?? '');
    if (!session || !conversation) return;
    const since = serverTimeNow() - OLDEST_MS;
    const mayStay = isOver ? () => false : await mayAuthorSpeak(session, conversation);
    const findSuspects = () =>
      (chats.getConversation(conversation.id)?.messages ?? []).flatMap((message) => {
        const { id, ts, order } = message;
        const isDue =
          ts > since && isFromElsewhere(message, conversation, session) && !mayStay(message);
        return isDue && order && !kept.has(id) ? { ...order, id } : [];
      });
    // While the store is asked, more of them may come.
    for (let texts = findSuspects(); texts.length > 0; texts = findSuspects()) {
      const refused = await findRefused(session, groupId, texts.slice(-MOST_TEXTS));
      if (!account.sameAccount(session)) return;
      for (const { id } of texts) if (!refused.some((text) => text.id === id)) kept.add(id);
      for (const { id } of refused) chats.dropRefusedMessage(conversation.id, id);
    }
  }

  /** Of a group that `isOver` for this identity, nobody can tell any more who may speak. */
  return (groupId: string, isOver = false): Promise<void> =>
    reviews.run(`${account.session()?.did}:${groupId}:${isOver}`, () => review(groupId, isOver));
}

/**
 * What this phone sends has been asked for already. In private groups it can't be told from what other own
 * devices send, so all of that stays.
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
