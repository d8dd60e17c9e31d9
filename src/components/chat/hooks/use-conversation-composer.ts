import { useRef, useState } from 'react';
import type { TextInput } from 'react-native';
import type { MessageTranslation } from '@/components/translation/use-message-translation';
import { useSendTranslation } from '@/components/translation/use-send-translation';
import type { PermissionScene } from '@/components/ui/permission-copy';
import { useBackPress } from '@/hooks/use-back-press';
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

/** Of a quoted message, in UTF-16 units. */
const DIGEST_MAX = 60;

/** What opens below the text field, in place of the keyboard. */
type Panel = 'attach' | 'emoji';

interface Options {
  conversation: Conversation;
  translation: Pick<MessageTranslation, 'prefs' | 'translateDraft'>;
  onTooLongToTranslate: () => void;
  showToast: ShowToast;
  explainPermission: (scene: PermissionScene) => void;
}

/** What the user is writing to a person or a group, and every way of sending it. */
export function useConversationComposer(options: Options) {
  const { conversation, translation, onTooLongToTranslate } = options;
  const { id } = conversation;
  const sendBody = conversation.groupId ? sendGroupMessage : sendMessage;
  const { prefs, translateDraft } = translation;
  const t = useT();
  const inputRef = useRef<TextInput>(null);
  const [editing, setEditing] = useState<ChatMessage>();
  const { text, replyTo, setText, append, setReplyTo } = useConversationDraft(
    conversation,
    editing,
  );
  const mentions = useDraftMentions(text, setText);
  const [panel, setPanel] = useState<Panel | null>(null);
  const [isTooLong, setTooLong] = useState(false);
  const media = useMediaSending({ conversationId: id, ...options });
  const { noteSent } = media;
  const draft = useSendTranslation({
    ...{ text, translateDraft },
    language: prefs?.sendLang,
    confirm: !!prefs?.sendOn && prefs.sendConfirm,
    // Edits and replies go out as they are written.
    off: editing !== undefined || replyTo !== undefined || media.isRecording,
    onTooLong: onTooLongToTranslate,
  });

  useBackPress(editing !== undefined, stopEditing);
  useBackPress(panel === 'emoji', () => setPanel(null));

  const focus = () => inputRef.current?.focus();
  /** Without a keyboard coming up that nobody called for. */
  const awaitTyping = () => {
    if (keyboard.isAlwaysThere()) focus();
  };

  function sendReply(quoted: ChatMessage): void {
    const digest = messagePreviewText(quoted.text).slice(0, DIGEST_MAX);
    const author = quoted.senderDid ?? conversation.did;
    const sender = quoted.fromMe
      ? t('你')
      : quoted.pseudonym || (author ? nameForOthers(author) : t('成员'));
    const quote = { id: quoted.id, sender, digest };
    sendBody(id, frameReply(text.trim(), quote));
  }

  function sendText(): void {
    if (draft.ready) {
      const { text: translation, original, from } = draft.ready;
      sendBody(id, translation, { originalText: original, translatedFrom: from });
    } else if (prefs && shouldTranslateOutgoing(prefs)) {
      const translate = (written: string) => translateDraft(written, prefs.sendLang);
      const sendTranslation: typeof sendBody = (_, translation, options) =>
        sendBody(id, mentions.framed(translation), options);
      sendMessageAutoTranslate(id, text, translate, sendTranslation, (error) => {
        if (isDefaultTranslationTooLong(error)) onTooLongToTranslate();
      });
    } else sendBody(id, mentions.framed());
  }

  /** Whom the text before mentioned, this one doesn't. */
  function replaceText(next: string): void {
    setText(next);
    mentions.clear();
  }

  function stopEditing(): void {
    setEditing(undefined);
    replaceText('');
  }

  /** Everything was sent. */
  function startAnew(): void {
    noteSent();
    replaceText('');
    const key = conversationSessionId(id);
    if (key) clearDraft(key);
    setPanel(null);
    focus();
  }

  function send(): void {
    if (exceedsChatTextLimit(draft.ready?.text ?? text)) {
      setTooLong(true);
      return;
    }
    if (editing) {
      editMessage(id, editing.id, withOwnText(editing.text, text));
      setEditing(undefined);
    } else {
      if (replyTo) sendReply(replyTo);
      else sendText();
      setReplyTo(undefined);
      draft.reset();
    }
    startAnew();
  }

  return {
    ...{ inputRef, text, mentions, replyTo, editing, panel, isTooLong, draft, media },
    ...{ append, send, focus, awaitTyping },

    showPanel: (which: Panel, open: boolean): void =>
      setPanel((shown) => (open ? which : shown === which ? null : shown)),

    changeText(next: string): void {
      setText(next);
      mentions.follow(next);
      if (!next.trim()) draft.reset();
    },

    reply(message: ChatMessage): void {
      setReplyTo(message);
      focus();
    },
    stopReply: () => setReplyTo(undefined),

    edit(message: ChatMessage): void {
      setEditing(message);
      replaceText(ownTextOf(message.text));
      focus();
    },
    stopEditing,

    returnToLongText(): void {
      setTooLong(false);
      requestAnimationFrame(focus);
    },

    sendCard: (card: ContactCardPayload) => sendBody(id, frameContactCard(card)),

    /** With the text of the message that carried it, which needs no second upload. */
    sendRecentFile: (payload: string) => sendBody(id, payload),
  };
}
