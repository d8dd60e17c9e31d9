import type { MessageState } from '@/core/message-state';
import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { conversationById, conversationOfGroup } from '@/services/chat/messages/in-memory';
import type { Conversation } from './chat-records';
import { type ConversationPrefsPorts, createConversationPrefs } from './conversation-prefs';
import { type ConversationRemovalPorts, createConversationRemoval } from './conversation-removal';

export interface ConversationTimelinePorts
  extends ConversationPrefsPorts,
    ConversationRemovalPorts {
  /** Whether exactly this version of the conversation is written or being written. */
  hasConversationWrite(conversation: Conversation): boolean;
  boostNewConvIfPeerBoosted(peerKey: string, conversationKey: string): void;
  /**
   * Calculates the id that the conversation has on all devices of `owner`: for a group from its id,
   * otherwise from the DIDs of `owner` and the peer. Returns null if one that it needs is missing.
   */
  sessionIdOf(conversation: Conversation, owner: Did | null): string | null;
}

export type ConversationTimeline = ReturnType<typeof createConversationTimeline>;

export function createConversationTimeline(state: MessageState, ports: ConversationTimelinePorts) {
  const sessionIdOf = rememberSessionIds(state, ports.sessionIdOf);
  const removal = createConversationRemoval(state, ports, sessionIdOf);

  function add(
    conversation: Omit<Conversation, 'id' | 'unread' | 'muted' | 'messages' | 'hasMore'>,
  ) {
    const id = state.nextLocalId('c');
    const empty = { unread: 0, muted: false, messages: [], hasMore: false };
    const begun = { id, ...conversation, ...empty };
    // A new conversation starts with the time up to which the user has read it, on another device
    // or here before deleting it.
    const sessionId = sessionIdOf(begun);
    const lastReadTs = sessionId ? ports.prefs.getPref(sessionId).readWatermark : 0;
    state.conversations = [{ ...begun, lastReadTs }, ...state.conversations];
    state.emit();
    return id;
  }

  return {
    ...removal,
    ...createConversationPrefs(state, ports, {
      sessionIdOf,
      isBeingRemoved: removal.isBeingRemoved,
    }),

    addConversation(did: Did, name?: string): string {
      const known = state.conversations.find((conversation) => conversation.did === did);
      if (known) return known.id;

      const id = add({ did, ...nameOf(name) });
      ports.boostNewConvIfPeerBoosted(did, id);
      state.persistConversation(id);
      return id;
    },

    /**
     * Creates the conversation of a group unless there is one. If an existing one was taken for
     * that of a normal group, it can be changed to a private group's, but not the other way round.
     */
    addGroupConversation(
      groupId: string,
      name: string,
      kind: 'group' | 'privacy' = 'group',
    ): string {
      const known = conversationOfGroup(state, groupId);
      if (known && (kind === 'group' || known.kind === 'privacy')) return known.id;

      const id = known?.id ?? add({ kind, groupId, did: NOBODY, ...nameOf(name) });
      if (known) state.replace(id, (conversation) => ({ ...conversation, kind }));
      state.persistConversation(id);
      return id;
    },

    /**
     * Changes the name that is stored with the conversation: for a group its name, for a contact a
     * copy of the remark. An unchanged name is only written if the database may not have it,
     * because an earlier write has failed.
     */
    updateRemark(id: string, remark: string): void {
      const conversation = conversationById(state, id);
      if (!conversation) return;
      const { name } = nameOf(remark);
      if (name !== conversation.name) state.replace(id, (entry) => ({ ...entry, name }));
      else if (ports.hasConversationWrite(conversation)) return;
      state.persistConversation(id);
    },

    conversationIdForGroup: (groupId: string): string | undefined =>
      conversationOfGroup(state, groupId)?.id,

    conversationSessionId(id: string): string | null {
      const conversation = conversationById(state, id);
      return conversation && state.ownerDid ? sessionIdOf(conversation) : null;
    },
  };
}

const nameOf = (text: string | undefined): { name?: string } => {
  const name = text?.trim();
  return name ? { name } : {};
};

/**
 * Remembers each conversation's session id, under which all devices of the identity know it. Lists
 * ask for all of these ids at every change, and each takes a hash to calculate.
 */
function rememberSessionIds(
  state: MessageState,
  compute: ConversationTimelinePorts['sessionIdOf'],
): (conversation: Conversation) => string | null {
  const known = new Map<string, string>();
  return (conversation) => {
    const key = `${state.ownerDid}|${conversation.id}`;
    const sessionId = known.get(key) ?? compute(conversation, state.ownerDid);
    if (sessionId) known.set(key, sessionId);
    return sessionId;
  };
}
