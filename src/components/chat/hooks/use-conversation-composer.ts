import { useRef, useState } from 'react';
import type { TextInput } from 'react-native';
import type { MessageTranslation } from '@/components/translation/use-message-translation';
import { useSendTranslation } from '@/components/translation/use-send-translation';
import type { PermissionScene } from '@/components/ui/permission-copy';
import { useBackPress } from '@/hooks/use-back-press';
import { useLockProofState } from '@/hooks/use-lock-proof-state';
import type { ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { type ContactCardPayload, frameContactCard } from '@/services/chat/codecs/cards';
import { ownTextOf, withOwnText } from '@/services/chat/codecs/own-text';
import { frameReply } from '@/services/chat/codecs/reply';
import { exceedsChatTextLimit } from '@/services/chat/text-limit';
import { nameForOthers } from '@/services/contacts/peer-profiles';
import { shouldTranslateOutgoing } from '@/services/translation/create-translate-preferences';
import { isDefaultTranslationTooLong } from '@/services/translation/translation-too-long';
import {
  conversationSessionId,
  deleteMessageLocal,
  editMessage,
  messagePreviewText,
  sendGroupMessage,
  sendMessage,
  sendMessageAutoTranslate,
} from '@/state/chats';
import { clearDraft } from '@/state/conv-prefs';
import { useConversationDraft } from './use-conversation-draft';
import { useDraftMentions } from './use-draft-mentions';
import { useMediaSending } from './use-media-sending';

/** The longest excerpt of a quoted message, in UTF-16 units. */
const DIGEST_MAX = 60;

/** What opens in place of the keyboard: the sheet for attachments, or the emoji pad. */
type Panel = 'attach' | 'emoji';

interface Options {
  conversation: Conversation;
  translation: Pick<MessageTranslation, 'prefs' | 'translateDraft'>;
  onTooLongToTranslate: () => void;
  showToast: ShowToast;
  explainPermission: (scene: PermissionScene) => void;
}

const edits = new Map<string, { message: ChatMessage; text: string }>();
const panels = new Map<string, Panel | null>();

/** The message that the user is writing to a person or a group, and all ways of sending it. */
export function useConversationComposer(options: Options) {
  const { conversation, translation, onTooLongToTranslate } = options;
  const { id } = conversation;
  const sendBody = conversation.groupId ? sendGroupMessage : sendMessage;
  const { prefs, translateDraft } = translation;
  const t = useT();
  const inputRef = useRef<TextInput>(null);
  const written = useConversationDraft(conversation);
  const { replyTo, setReplyTo } = written;
  const writtenMentions = useDraftMentions(written.text, written.setText);
  // An edit has a text of its own, so that an unfinished message is still there after the edit.
  const [begun, setEdit] = useLockProofState(edits);
  // The edit ends if its message has been deleted.
  const edit = conversation.messages.some((each) => each.id === begun?.message.id)
    ? begun
    : undefined;
  const setEditText = (next: string) => setEdit((before) => before && { ...before, text: next });
  const editMentions = useDraftMentions(edit?.text ?? '', setEditText);
  const editing = edit?.message;
  const text = edit?.text ?? written.text;
  const mentions = edit ? editMentions : writtenMentions;
  const [panel = null, setPanel] = useLockProofState(panels);
  const [isTooLong, setTooLong] = useState(false);
  const media = useMediaSending({ conversationId: id, ...options });
  const { noteSent } = media;
  /**
   * The unfinished message that returned to the field after an edit. A second, accidental press on
   * "发送" must not send it.
   */
  const heldBack = useRef<string>(undefined);
  const draft = useSendTranslation({
    ...{ text: written.text, translateDraft },
    language: prefs?.sendLang,
    confirm: !!prefs?.sendOn && prefs.sendConfirm,
    // Edits and replies are sent as the user wrote them, without a translation.
    off: editing !== undefined || replyTo !== undefined || media.isRecording,
    onTooLong: onTooLongToTranslate,
  });

  const focus = () => inputRef.current?.focus();
  /** Focuses the field only on a computer. On a phone the keyboard would come up uninvited. */
  const awaitTyping = () => {
    if (keyboard.isAlwaysThere()) focus();
  };

  const stopEditing = () => setEdit(undefined);

  useBackPress(editing !== undefined, stopEditing);
  useBackPress(panel === 'emoji', () => {
    setPanel(null);
    awaitTyping();
  });

  function sendReply(quoted: ChatMessage): void {
    const digest = messagePreviewText(quoted.text).slice(0, DIGEST_MAX);
    const author = quoted.senderDid ?? conversation.did;
    const sender = quoted.fromMe
      ? t('你')
      : quoted.pseudonym || (author ? nameForOthers(author) : t('成员'));
    const quote = { id: quoted.id, sender, digest };
    sendBody(id, frameReply(text.trim(), quote));
  }

  /** Sends the text, translated first if the user has turned that on. */
  function sendAsPreferred(written: string, framed: (text: string) => string): void {
    if (!prefs || !shouldTranslateOutgoing(prefs)) {
      sendBody(id, framed(written));
      return;
    }
    const translate = (original: string) => translateDraft(original, prefs.sendLang);
    const sendTranslation: typeof sendBody = (_, translation, options) =>
      sendBody(id, framed(translation), options);
    sendMessageAutoTranslate(id, written, translate, sendTranslation, (error) => {
      if (isDefaultTranslationTooLong(error)) onTooLongToTranslate();
    });
  }

  function sendText(): void {
    if (draft.ready) {
      const { text: translation, original, from } = draft.ready;
      sendBody(id, translation, { originalText: original, translatedFrom: from });
    } else sendAsPreferred(text, mentions.framed);
  }

  /** Clears the composer and its stored draft once a message is on its way. */
  function startAnew(): void {
    written.setText('');
    writtenMentions.clear();
    const key = conversationSessionId(id);
    if (key) clearDraft(key);
    setReplyTo(undefined);
    draft.reset();
  }

  function send(): void {
    if (!editing && media.hasJustSent() && text === heldBack.current) {
      focus();
      return;
    }
    if (exceedsChatTextLimit(draft.ready?.text ?? text)) {
      setTooLong(true);
      return;
    }
    if (editing) {
      editMessage(id, editing.id, withOwnText(editing.text, text));
      heldBack.current = written.text;
      stopEditing();
    } else {
      if (replyTo) sendReply(replyTo);
      else sendText();
      startAnew();
    }
    noteSent();
    setPanel(null);
    focus();
  }

  /**
   * Tries again to send a text that couldn't be translated. It becomes a new message at the end.
   * The function is declared here, and not in the object below: there it would change with each key
   * the user types, and the list of messages would be rendered again.
   */
  function translateAgain(message: ChatMessage): void {
    sendAsPreferred(message.text, (text) => text);
    // The message that couldn't be translated is deleted only after the new one was added: if the
    // app is closed in between, the chat contains the text twice, rather than not at all.
    deleteMessageLocal(id, message.id);
  }

  return {
    ...{ inputRef, text, mentions, replyTo, editing, panel, isTooLong, draft, media },
    ...{ send, focus, awaitTyping, translateAgain },

    showPanel: (which: Panel, open: boolean): void =>
      setPanel((shown) => (open ? which : shown === which ? null : shown)),

    changeText(next: string): void {
      mentions.follow(next);
      if (edit) setEditText(next);
      else {
        written.setText(next);
        if (!next.trim()) draft.reset();
      }
    },

    /** Appends at the end of the text, even if the caret is elsewhere. */
    appendEmoji(more: string): void {
      if (edit) setEdit((before) => before && { ...before, text: before.text + more });
      else written.append(more);
      // On a computer the user can go on typing after picking an emoji. Focusing the field closes
      // the emoji panel, so `setPanel` opens it again.
      awaitTyping();
      setPanel('emoji');
    },

    reply(message: ChatMessage): void {
      setReplyTo(message);
      focus();
    },
    stopReply: () => setReplyTo(undefined),

    edit(message: ChatMessage): void {
      setEdit({ message, text: ownTextOf(message.text) });
      focus();
    },
    stopEditing,

    returnToLongText(): void {
      setTooLong(false);
      requestAnimationFrame(focus);
    },

    record(): void {
      // After sending, the record button takes the place of "发送". A press right then was probably a
      // second one on "发送", and must not start a recording.
      if (media.hasJustSent()) awaitTyping();
      else {
        keyboard.dismiss();
        setPanel(null);
        media.record();
      }
    },

    sendCard: (card: ContactCardPayload) => sendBody(id, frameContactCard(card)),

    /**
     * `payload` is the content of the earlier message with this file. It is sent again as it is, so
     * the file needn't be uploaded again.
     */
    sendRecentFile: (payload: string) => sendBody(id, payload),
  };
}
