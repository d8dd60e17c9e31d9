import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { logFailure } from '@/lib/errors';
import type { MessageRowId, SendTarget } from '@/services/chat/chat-records';
import { conversationById, conversationOfGroup, conversationWith, messageById } from './in-memory';
import type { createIncomingMessages } from './incoming-messages';
import { createMessageEdits, type EditPorts, targetOf } from './message-edits';
import { ambiguousPrivacyAnchor } from './message-ids';

interface MessageMutationPorts
  extends EditPorts,
    Pick<ReturnType<typeof createIncomingMessages>, 'applyReactionLocal'> {
  /** Null while the relay service isn't running. */
  reactionSender():
    | ((
        target: SendTarget,
        id: MessageRowId,
        emoji: string,
        op: 'add' | 'remove',
      ) => Promise<unknown>)
    | null;
}

type Commands = Pick<
  MessageCommands,
  'sendReaction' | 'applyIncomingReaction' | 'applyIncomingGroupReaction'
>;

/** Changes messages that are there already: edits, link cards and reactions. */
export function createMessageMutations(state: MessageState, ports: MessageMutationPorts) {
  const reactions: Commands = {
    sendReaction(conversationId, id, emoji) {
      const conversation = conversationById(state, conversationId);
      const message = messageById(conversation, id);
      if (!conversation || !message) return false;
      const op = message.reactions?.me?.includes(emoji) ? 'remove' : 'add';
      ports.applyReactionLocal(conversationId, id, 'me', emoji, op);
      ports
        .reactionSender()?.(targetOf(conversation), id, emoji, op)
        .catch(logFailure('[chat] 表情回应发送失败:'));
      return op === 'add';
    },

    applyIncomingReaction(peer, ...reaction) {
      const conversation = conversationWith(state, peer);
      if (conversation) ports.applyReactionLocal(conversation.id, ...reaction);
    },

    applyIncomingGroupReaction(groupId, ...reaction) {
      const conversation = conversationOfGroup(state, groupId);
      if (!conversation || ambiguousPrivacyAnchor(conversation, reaction[0])) return;
      ports.applyReactionLocal(conversation.id, ...reaction);
    },
  };

  return { ...createMessageEdits(state, ports), ...reactions };
}
