import type { useMessageTranslation } from '@/components/translation/use-message-translation';
import { usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { quotedOf } from '@/services/chat/codecs/reply';
import type { TranslationView } from '@/services/translation/translation-view';
import { displayName, useAuth } from '@/state/chats';

/** What a message shows beside its own content. */
export interface MessageContext {
  message: ChatMessage;
  /** The message that this one answers, where it is loaded. */
  quotedMessage?: ChatMessage;
  quoteSenderLabel: string;
  translation?: TranslationView;
  peerDid: string;
  selfDid?: string;
}

/** The people of a conversation between two, as its messages name them. */
export function useMessageContext(
  conversation: Conversation,
  { viewFor }: ReturnType<typeof useMessageTranslation>,
) {
  const { did: peerDid, messages } = conversation;
  const t = useT();
  const selfDid = useAuth().did ?? undefined;
  const peerName = usePersonName(peerDid, displayName(conversation));
  const byId = new Map(messages.map((message) => [message.id, message]));

  const authorOf = ({ fromMe, pseudonym }: ChatMessage): string =>
    fromMe ? t('你') : pseudonym || peerName;

  return {
    peerName,
    authorOf,

    contextOf(message: ChatMessage): MessageContext {
      const quotedMessage = quotedOf(message, byId) ?? undefined;
      return {
        ...{ message, quotedMessage, peerDid, selfDid },
        quoteSenderLabel: quotedMessage ? authorOf(quotedMessage) : '',
        translation: viewFor(message.id, message.text),
      };
    },
  };
}
