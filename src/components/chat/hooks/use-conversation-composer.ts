import { useRef, useState } from 'react';
import type { TextInput } from 'react-native';
import type { useMessageTranslation } from '@/components/translation/use-message-translation';
import { useSendTranslation } from '@/components/translation/use-send-translation';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { type ContactCardPayload, frameContactCard } from '@/services/chat/codecs/cards';
import { ownTextOf, withOwnText } from '@/services/chat/codecs/own-text';
import { frameReply } from '@/services/chat/codecs/reply';
import { exceedsChatTextLimit } from '@/services/chat/text-limit';
import { isDefaultTranslationTooLong } from '@/services/translation/translation-too-long';
import {
  conversationSessionId,
  editMessage,
  messagePreviewText,
  sendMessage,
  sendMessageAutoTranslate,
} from '@/state/chats';
import { clearDraft } from '@/state/conv-prefs';
import { useConversationDraft } from './use-conversation-draft';

/** Of a quoted message, in UTF-16 units. */
const DIGEST_MAX = 60;

/** What opens below the text field, in place of the keyboard. */
type Panel = 'attach' | 'emoji';

interface Options {
  conversation: Conversation;
  /** How the author of a message is called in a quote of it. */
  authorOf: (message: ChatMessage) => string;
  translation: ReturnType<typeof useMessageTranslation>;
  onTooLongToTranslate: () => void;
  showToast: ShowToast;
}

/** What the user is writing, and every way of sending it. */
export function useConversationComposer(options: Options) {
  const { conversation, authorOf, translation, onTooLongToTranslate, showToast } = options;
  const { id } = conversation;
  const { prefs, translateDraft } = translation;
  const t = useT();
  const inputRef = useRef<TextInput>(null);
  const { text, replyTo, setText, append, setReplyTo } = useConversationDraft(conversation);
  const [editing, setEditing] = useState<ChatMessage>();
  const [panel, setPanel] = useState<Panel | null>(null);
  const [isTooLong, setTooLong] = useState(false);
  const draft = useSendTranslation({
    translateDraft,
    language: prefs?.sendLang,
    confirm: !!prefs?.sendOn && prefs.sendConfirm,
    off: editing !== undefined,
    onTooLong: onTooLongToTranslate,
  });

  const focus = () => inputRef.current?.focus();
  /** Without a keyboard coming up that nobody called for. */
  const awaitTyping = () => {
    if (keyboard.isAlwaysThere()) focus();
  };

  /** The text that would go out. */
  function outgoingText(): string {
    const { state } = draft;
    return state?.kind === 'ready' && !editing && !replyTo ? state.text : text;
  }

  function sendReply(quoted: ChatMessage): void {
    const digest = messagePreviewText(quoted.text).slice(0, DIGEST_MAX);
    const quote = { id: quoted.id, sender: authorOf(quoted), digest };
    sendMessage(id, frameReply(text.trim(), quote));
  }

  function sendText(): void {
    const translated = draft.takeForSend();
    if (translated) {
      const { body, originalText, translatedFrom } = translated;
      sendMessage(id, body, { originalText, translatedFrom });
    } else if (prefs?.sendOn && !prefs.sendConfirm && prefs.sendLang) {
      const translate = (draftText: string) => translateDraft(draftText, prefs.sendLang);
      sendMessageAutoTranslate(id, text, translate, sendMessage, (error) => {
        if (isDefaultTranslationTooLong(error)) onTooLongToTranslate();
      });
    } else sendMessage(id, text);
  }

  /** Everything was sent. */
  function startAnew(): void {
    setText('');
    const key = conversationSessionId(id);
    if (key) clearDraft(key);
    setPanel(null);
    focus();
  }

  function send(): void {
    if (exceedsChatTextLimit(outgoingText())) {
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
    ...{ inputRef, text, replyTo, editing, panel, isTooLong, draft, append, send, awaitTyping },

    showPanel: (which: Panel, open: boolean): void =>
      setPanel((shown) => (open ? which : shown === which ? null : shown)),

    changeText(next: string): void {
      setText(next);
      draft.noteOriginalChanged();
    },

    reply(message: ChatMessage): void {
      setReplyTo(message);
      focus();
    },
    stopReply: () => setReplyTo(undefined),

    edit(message: ChatMessage): void {
      setEditing(message);
      setText(ownTextOf(message.text));
      focus();
    },
    stopEditing(): void {
      setEditing(undefined);
      setText('');
    },

    returnToLongText(): void {
      setTooLong(false);
      requestAnimationFrame(focus);
    },

    sendCard(card: ContactCardPayload): void {
      setPanel(null);
      sendMessage(id, frameContactCard(card));
    },

    /** Voice notes are not available yet. */
    record: () => showToast(t('功能开发中'), FAILURE),
  };
}
