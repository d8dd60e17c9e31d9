import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { CodedError, logFailure } from '@/lib/errors';
import type {
  ChatMessage,
  Conversation,
  MessageRowId,
  SendTarget,
} from '@/services/chat/chat-records';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import type { LinkPreview } from '@/services/chat/link-preview';
import { MADE_HERE } from '@/services/chat/message-order';
import type { UnsentChange } from '@/services/chat/tables/kept-changes';
import { clockOfNewEdit, withoutEdits, withText } from './edit-history';
import { conversationById, messageById } from './in-memory';
import { anchorFromLocalId } from './message-ids';
import { createMessageChanges, type MessageChangePorts } from './message-update';
import type { createReceivedChanges } from './received-changes';
import { createUnsentChanges } from './unsent-changes';

/**
 * The clock of the edited message. It is sent with the edit, but this app doesn't read it: it finds
 * the message by its id.
 */
interface ClockHint {
  l: number;
  c: number;
}

interface MessageMutationPorts
  extends MessageChangePorts,
    Pick<ReturnType<typeof createReceivedChanges>, 'applyReactionLocal'> {
  /** The function that sends edits, or null while the relay service isn't running. */
  editSender():
    | ((
        target: SendTarget,
        id: MessageRowId,
        text: string,
        clock: ClockHint | undefined,
        preview: LinkPreview | undefined,
        /**
         * When the user last edited the text. 0 if they never did, and only a link card is added.
         */
        editedAt: number,
      ) => Promise<unknown>)
    | null;
  /** The function that sends reactions, or null while the relay service isn't running. */
  reactionSender():
    | ((
        target: SendTarget,
        id: MessageRowId,
        emoji: string,
        op: 'add' | 'remove',
      ) => Promise<unknown>)
    | null;
  /** Returns null if the page can't be loaded or offers nothing to show. */
  fetchLinkPreview(url: string): Promise<LinkPreview | null>;
  appendSystemMessage(conversationId: string, text: string): void;
}

type Commands = Pick<MessageCommands, 'editMessage' | 'sendReaction'>;

/** The user's own edits and reactions, and the link cards of own messages. */
export function createMessageMutations(state: MessageState, ports: MessageMutationPorts) {
  const changeMessage = createMessageChanges(state, ports);
  const { note, sendNoted, ...unsent } = createUnsentChanges(state, { send, takeBack });

  function find(conversationId: string, id: MessageRowId) {
    const conversation = conversationById(state, conversationId);
    const message = messageById(conversation, id);
    return conversation && message ? { conversation, message } : null;
  }

  async function send(
    conversation: Conversation,
    message: ChatMessage,
    emoji: string,
  ): Promise<void> {
    if (!emoji) return sendText(conversation, message);
    const op = hasOwnReaction(message, emoji) ? 'add' : 'remove';
    await lent(ports.reactionSender())(targetOf(conversation), message.id, emoji, op);
  }

  async function sendText(
    conversation: Conversation,
    message: ChatMessage,
    preview?: LinkPreview,
  ): Promise<void> {
    const { id, text, editedAt = 0 } = message;
    const clock = clockHintOf(conversation, message);
    const target = targetOf(conversation);
    await lent(ports.editSender())(target, id, text, clock, preview, editedAt);
  }

  /**
   * Undoes an edit or reaction that could not be sent, so that the screen shows what the others
   * see.
   */
  function takeBack({ conversationId, id, emoji, wasOn, begunAt, changedAt }: UnsentChange): void {
    if (emoji) {
      ports.applyReactionLocal(conversationId, id, 'me', emoji, wasOn ? 'add' : 'remove');
    } else {
      // Whether the message still shows the edit that couldn't be sent. If the user has edited it
      // again on another device, that newer edit stays.
      const isShown = ({ editedAt }: ChatMessage) => editedAt === changedAt;
      changeMessage(conversationId, id, (message) =>
        isShown(message) ? withoutEdits(message, begunAt) : null,
      );
      state.persistConversation(conversationId);
    }
    const notice = emoji
      ? t('一个表情回应未能送达，已撤回')
      : t('一条消息的修改未能送达，已恢复原文');
    ports.appendSystemMessage(conversationId, notice);
  }

  async function addPreview(conversationId: string, id: MessageRowId, text: string): Promise<void> {
    const { firstUrl } = await import('@/services/chat/link-preview');
    // Links in the quoted part of a reply get no preview. To make one, this device would load the
    // page, and the page's owner would learn who answered.
    const url = firstUrl(ownTextOf(text));
    const linkPreview = url && (await ports.fetchLinkPreview(url));
    const found = find(conversationId, id);
    if (!linkPreview || !found) return;
    changeMessage(conversationId, id, (message) => ({ ...message, linkPreview }));
    await sendText(found.conversation, found.message, linkPreview);
  }

  const commands: Commands = {
    editMessage(conversationId, id, newText) {
      const text = newText.trim();
      const { message } = find(conversationId, id) ?? {};
      if (!message?.fromMe || !text || text === message.text) return false;
      const editedAt = clockOfNewEdit(message, serverTimeNow());
      const change = { conversationId, id, emoji: '', changedAt: editedAt };
      note(change);
      changeMessage(conversationId, id, () => withText(message, { text, editedAt }));
      state.persistConversation(conversationId);
      sendNoted(change);
      return true;
    },

    sendReaction(conversationId, id, emoji) {
      const { message } = find(conversationId, id) ?? {};
      if (!message) return false;
      const wasOn = hasOwnReaction(message, emoji);
      const change = { conversationId, id, emoji, changedAt: serverTimeNow(), wasOn };
      // Whether other people have the message too. Records of calls and notices by the app exist
      // only on this device.
      const isShared = anchorFromLocalId(id) !== null || message.status !== undefined;
      if (isShared) note(change);
      ports.applyReactionLocal(conversationId, id, 'me', emoji, wasOn ? 'remove' : 'add');
      if (isShared) sendNoted(change);
      return !wasOn;
    },
  };

  return {
    ...{ ...commands, ...unsent },

    /** Adds a card for the first link of a sent text, on this device and at the peer. */
    schedulePreview(conversationId: string, id: MessageRowId, text: string): void {
      addPreview(conversationId, id, text).catch(logFailure('[link] 补预览失败:'));
    },
  };
}

function lent<Sender>(sender: Sender | null): Sender {
  if (!sender) throw new CodedError('ERR_SEND_HANDLER_MISSING');
  return sender;
}

const hasOwnReaction = ({ reactions }: ChatMessage, emoji: string): boolean =>
  reactions?.me?.includes(emoji) ?? false;

/**
 * Gives the message's clock, which is sent with its edits. Undefined in private groups, and for
 * messages that were never sent.
 */
function clockHintOf({ kind }: Conversation, { order }: ChatMessage): ClockHint | undefined {
  return order && order.dev !== MADE_HERE && kind !== 'privacy'
    ? { l: order.l, c: order.c }
    : undefined;
}

export function targetOf({ kind, groupId, did }: Conversation): SendTarget {
  if (!groupId) return { peerDid: did };
  return kind === 'privacy' ? { privacyGroupId: groupId } : { groupId };
}
