import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type {
  ChatMessage,
  Conversation,
  MessageRowId,
  SendTarget,
} from '@/services/chat/chat-records';
import type { LinkPreview } from '@/services/chat/link-preview';
import { MADE_HERE } from '@/services/chat/message-order';
import { editorMatchesAuthor } from './edit-order';
import { conversationById, conversationOfGroup, conversationWith, messageById } from './in-memory';
import { createMessageChanges, type MessageChangePorts } from './message-changes';
import { ambiguousPrivacyAnchor, anchorFromLocalId } from './message-ids';

/** The clock of the message, as a hint where to look for it. */
interface ClockHint {
  l: number;
  c: number;
}

export interface EditPorts extends MessageChangePorts {
  accountDid(): Did;
  /** Null while the relay service isn't running. */
  editSender():
    | ((
        target: SendTarget,
        id: MessageRowId,
        text: string,
        clock?: ClockHint,
        preview?: LinkPreview,
      ) => Promise<unknown>)
    | null;
  /** Null when the page gives nothing to show. */
  fetchLinkPreview(url: string): Promise<LinkPreview | null>;
}

type Commands = Pick<
  MessageCommands,
  'editMessage' | 'applyIncomingEdit' | 'applyIncomingEditByPeer' | 'applyIncomingGroupEdit'
>;
type Editor = Parameters<Commands['applyIncomingEdit']>[4];

/** New texts and link cards for messages that are there already, own ones and those of others. */
export function createMessageEdits(state: MessageState, ports: EditPorts) {
  const changeMessage = createMessageChanges(state, ports);

  function find(conversationId: string, id: MessageRowId) {
    const conversation = conversationById(state, conversationId);
    const message = messageById(conversation, id);
    return conversation && message ? { conversation, message } : null;
  }

  async function sendEdit(
    conversation: Conversation,
    message: ChatMessage,
    preview?: LinkPreview,
  ): Promise<void> {
    const { id, text } = message;
    const clock = clockHintOf(conversation, message);
    await ports.editSender()?.(targetOf(conversation), id, text, clock, preview);
  }

  /** In normal groups, edits from another device of ours come with that device alone. */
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

  async function addPreview(conversationId: string, id: MessageRowId, text: string): Promise<void> {
    const { firstUrl } = await import('@/services/chat/link-preview');
    const url = firstUrl(text);
    const linkPreview = url && (await ports.fetchLinkPreview(url));
    const found = find(conversationId, id);
    if (!linkPreview || !found) return;
    changeMessage(conversationId, id, (message) => ({ ...message, linkPreview }));
    await sendEdit(found.conversation, found.message, linkPreview);
  }

  const commands: Commands = {
    editMessage(conversationId, id, newText) {
      const text = newText.trim();
      const { conversation, message } = find(conversationId, id) ?? {};
      if (!conversation || !message?.fromMe || !text || text === message.text) return false;
      changeMessage(conversationId, id, () => withText(message, text, serverTimeNow()));
      state.persistConversation(conversationId);
      sendEdit(conversation, { ...message, text }).catch(logFailure('[chat] 编辑发送失败:'));
      return true;
    },

    applyIncomingEdit(conversationId, id, text, editedAt, editor, linkPreview) {
      const isChanged = changeMessage(conversationId, id, (message, conversation) => {
        if (!mayEdit(editor, conversation, message)) {
          const by = editor.did ?? editor.deviceHex ?? '(未知)';
          console.warn(`[chat] 丢弃非原作者的编辑:target=${id} editor=${by}`);
          return null;
        }
        const shown = linkPreview ? { ...message, linkPreview } : message;
        // The same text again brings a preview, or is what this device has sent to a group itself.
        if (text === message.text && (linkPreview || message.fromMe)) {
          return linkPreview ? shown : null;
        }
        return (message.editedAt ?? 0) < editedAt ? withText(shown, text, editedAt) : null;
      });
      if (isChanged) state.persistConversation(conversationId);
    },

    applyIncomingEditByPeer(peer, ...edit) {
      const conversation = conversationWith(state, peer);
      if (conversation) commands.applyIncomingEdit(conversation.id, ...edit);
    },

    applyIncomingGroupEdit(groupId, ...edit) {
      const conversation = conversationOfGroup(state, groupId);
      if (!conversation || ambiguousPrivacyAnchor(conversation, edit[0])) return;
      commands.applyIncomingEdit(conversation.id, ...edit);
    },
  };

  return {
    ...commands,

    /** Gives a sent text the card of its first link, here and at the peer. */
    schedulePreview(conversationId: string, id: MessageRowId, text: string): void {
      addPreview(conversationId, id, text).catch(logFailure('[link] 补预览失败:'));
    },
  };
}

/** The history begins with the first text. */
function withText(message: ChatMessage, text: string, ts: number): ChatMessage {
  const { edits = [{ text: message.text, ts: message.ts }] } = message;
  return { ...message, text, editedAt: ts, edits: [...edits, { text, ts }] };
}

/** None for messages that got their order here, and in private groups. */
function clockHintOf({ kind }: Conversation, { order }: ChatMessage): ClockHint | undefined {
  return order && order.dev !== MADE_HERE && kind !== 'privacy'
    ? { l: order.l, c: order.c }
    : undefined;
}

export function targetOf({ kind, groupId, did }: Conversation): SendTarget {
  if (!groupId) return { peerDid: did };
  return kind === 'privacy' ? { privacyGroupId: groupId } : { groupId };
}
