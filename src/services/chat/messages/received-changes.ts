import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { bodyOf, type Did } from '@/lib/did';
import { isEmoji } from '@/lib/emoji';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import type { LinkPreview } from '@/services/chat/link-preview';
import { reactorKey } from '@/services/chat/reactions';
import { createEarlyChanges } from './early-changes';
import { isLaterEdit, withText } from './edit-history';
import { editorMatchesAuthor } from './edit-order';
import { conversationById, conversationOfGroup, conversationWith } from './in-memory';
import { hasReadable } from './message-arrival';
import { ambiguousPrivacyAnchor, anchorFromLocalId, answersTo, canonicalIdOf } from './message-ids';
import { createMessageChanges, type MessageChangePorts } from './message-update';
import { changeStoredInTurn, findStored } from './older-messages';

interface ReceivedChangePorts extends MessageChangePorts {
  accountDid(): Did;
  /** Whether an own reaction was changed on this device and is still to be sent. */
  isUnsent(change: { id: MessageRowId; emoji: string }): boolean;
}

type Commands = Pick<
  MessageCommands,
  | 'applyIncomingEdit'
  | 'applyIncomingEditByPeer'
  | 'applyIncomingGroupEdit'
  | 'applyIncomingReaction'
  | 'applyIncomingGroupReaction'
>;
type Editor = Parameters<Commands['applyIncomingEdit']>[4];

interface Edit {
  text: string;
  /** The clock of the edit. If a message has several edits, the latest clock wins. */
  editedAt: number;
  editor: Editor;
  preview?: LinkPreview | undefined;
}

interface Reaction {
  reactor: string;
  emoji: string;
  op: 'add' | 'remove';
}

/** The most reactions that one person can have on one message. */
const REACTIONS_MAX = 20;

/** Changes are stored as JSON until their message arrives. */
type Change = { edit: Edit } | { reaction: Reaction };

/**
 * Applies edits and reactions from other people and from the user's other devices:
 *
 *   change ──> its message is here ──────────────> applied
 *         └──> not yet ──> kept ──> it arrives ──┘
 *                               └─> too late, or too many wait ──> dropped
 */
export function createReceivedChanges(state: MessageState, ports: ReceivedChangePorts) {
  const changeMessage = createMessageChanges(state, ports);
  const early = createEarlyChanges(state);

  function applyReactionLocal(
    conversationId: string,
    id: MessageRowId,
    by: string,
    emoji: string,
    op: 'add' | 'remove',
  ): void {
    const reactor = reactorKey(by);
    if (!isReaction({ reactor, emoji })) return;
    changeMessage(conversationId, id, ({ reactions: before = {}, ...message }) => {
      const { [reactor]: own = [], ...others } = before;
      const left = own.filter((entry) => entry !== emoji);
      const added = own.includes(emoji) ? own : [...own, emoji].slice(-REACTIONS_MAX);
      const emojis = op === 'remove' ? left : added;
      const reactions = { ...others, ...(emojis.length > 0 && { [reactor]: emojis }) };
      return { ...message, ...(Object.keys(reactions).length > 0 && { reactions }) };
    });
  }

  /**
   * The identity that has made an edit. Outside private groups, an edit that names a device but no
   * DID counts as the user's own.
   */
  const editorDidOf = ({ did, deviceHex, privacy }: Editor): Did | undefined =>
    did ?? (deviceHex && !privacy ? ports.accountDid() : undefined);

  function mayEdit(editor: Editor, conversation: Conversation, message: ChatMessage): boolean {
    const { fromMe, senderDid, id } = message;
    const peer = conversation.groupId ? undefined : conversation.did;
    return editorMatchesAuthor({
      editorDid: editorDidOf(editor),
      editorDeviceHex: editor.deviceHex,
      authorDid: fromMe ? ports.accountDid() : (senderDid ?? peer),
      authorDeviceHex: anchorFromLocalId(id)?.deviceHex,
      privacy: editor.privacy,
    });
  }

  function applyEdit(conversationId: string, id: MessageRowId, edit: Edit): void {
    const { text, editor, preview: linkPreview } = edit;
    const isChanged = changeMessage(conversationId, id, (message, conversation) => {
      if (!mayEdit(editor, conversation, message)) {
        const by = editor.did ?? editor.deviceHex ?? '(未知)';
        console.warn(`[chat] 丢弃非原作者的编辑:target=${id} editor=${by}`);
        return null;
      }
      const shown = linkPreview ? { ...message, linkPreview } : message;
      if (linkPreview && text === message.text) return shown;
      return isLaterEdit(edit, message) ? withText(shown, edit) : null;
    });
    if (isChanged) state.persistConversation(conversationId);
  }

  /**
   * Finds the row id of the message that an edit or a reaction belongs to. `name` is the id that
   * the change contains. The row id can differ if somebody has used the same id for another
   * message.
   */
  function rowIdOf(conversation: Conversation, name: MessageRowId, change: Change): MessageRowId {
    const named = conversation.messages.filter((message) => answersTo(message, name));
    const isMeant = (message: ChatMessage) =>
      'edit' in change ? mayEdit(change.edit.editor, conversation, message) : message.id === name;
    return (named.find(isMeant) ?? named[0])?.id ?? name;
  }

  function apply(conversation: Conversation, name: MessageRowId, change: Change): void {
    const { id: conversationId } = conversation;
    const id = rowIdOf(conversation, name, change);
    if ('edit' in change) applyEdit(conversationId, id, change.edit);
    else {
      const { reactor, emoji, op } = change.reaction;
      // In a group, the user's own earlier reactions come back from the store. They must not
      // overwrite a newer change that is about to be sent.
      if (reactor === 'me' && ports.isUnsent({ id, emoji })) return;
      applyReactionLocal(conversationId, id, reactor, emoji, op);
    }
  }

  /**
   * Applies an edit or a reaction, or keeps it until its message arrives. `chat` names the
   * conversation even before it is created.
   */
  function receive(
    chat: string,
    conversation: Conversation | undefined,
    id: MessageRowId,
    change: Change,
  ): void {
    if (conversation && ambiguousPrivacyAnchor(conversation, id)) return;
    if (conversation && hasReadable(state, conversation.id, rowIdOf(conversation, id, change))) {
      apply(conversation, id, change);
      return;
    }
    if ('reaction' in change && !isReaction(change.reaction)) return;
    early.keep(chat, id, JSON.stringify(change));
    // Memory holds only the newest messages, so the message to change may be in the database.
    if (conversation?.hasMore) void applyIfStored(conversation.id, id);
  }

  /** Applies what waits for a message if the database has it. Never fails. */
  const applyIfStored = (conversationId: string, id: MessageRowId): Promise<void> =>
    changeStoredInTurn(async () => {
      const message = await findStored(state.ownerDid, conversationId, id);
      if (message && !message.undecryptable) applyEarly(conversationId, id);
    }).catch(logFailure('[chat] 更早的消息没能改动:'));

  /**
   * Applies the edits and reactions that came before their message. To be called when it has
   * arrived, or when an own message has got its final id.
   */
  function applyEarly(conversationId: string, rowId: MessageRowId): void {
    const conversation = conversationById(state, conversationId);
    if (!conversation) return;
    const id = canonicalIdOf(rowId);
    const waiting = early.take(chatOf(conversation), id);
    if (waiting.length === 0) return;
    if (!ambiguousPrivacyAnchor(conversation, id)) {
      for (const { change } of waiting) apply(conversation, id, JSON.parse(change));
    }
    // Deletes the edits and reactions that were kept until the message arrived. Changes to messages
    // in the database run one after another, so they have been applied by then.
    void changeStoredInTurn(async () => early.forget(waiting));
  }

  const commands: Commands = {
    applyIncomingEdit(conversationId, id, text, editedAt, editor, preview) {
      const conversation = conversationById(state, conversationId);
      const edit = { text, editedAt, editor, preview };
      if (conversation) receive(chatOf(conversation), conversation, id, { edit });
    },

    applyIncomingEditByPeer(peer, id, text, editedAt, editor, preview) {
      const edit = { text, editedAt, editor, preview };
      receive(bodyOf(peer), conversationWith(state, peer), id, { edit });
    },

    applyIncomingGroupEdit(groupId, id, text, editedAt, editor, preview) {
      const edit = { text, editedAt, editor, preview };
      receive(groupId, conversationOfGroup(state, groupId), id, { edit });
    },

    applyIncomingReaction(peer, id, reactor, emoji, op) {
      receive(bodyOf(peer), conversationWith(state, peer), id, {
        reaction: { reactor, emoji, op },
      });
    },

    applyIncomingGroupReaction(groupId, id, reactor, emoji, op) {
      const reaction = { reactor, emoji, op };
      receive(groupId, conversationOfGroup(state, groupId), id, { reaction });
    },
  };

  return {
    ...commands,
    applyReactionLocal,
    applyEarly,

    /** Continues with the edits and reactions whose messages hadn't arrived when the app ended. */
    async resumeEarlyChanges(): Promise<void> {
      for (const { chat, id } of await early.load()) {
        const conversation = state.conversations.find((entry) => chatOf(entry) === chat);
        if (conversation) await applyIfStored(conversation.id, id);
      }
    },
  };
}

/** Rejects texts that aren't an emoji: below a message they would look like a part of it. */
const isReaction = ({ reactor, emoji }: Pick<Reaction, 'reactor' | 'emoji'>): boolean =>
  reactor !== '' && isEmoji(emoji);

const chatOf = ({ groupId, did }: Conversation): string => groupId ?? bodyOf(did);
