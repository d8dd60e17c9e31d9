import type { ComponentType } from 'react';
import type { MessageBubbleProps } from '@/components/message/message-bubble';
import type { MessageTranslation } from '@/components/translation/use-message-translation';
import { useT } from '@/i18n/i18n';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { quotedOf } from '@/services/chat/codecs/reply';
import { useAuth } from '@/state/chats';
import { useQuotableMessages } from './use-quotable-messages';

export interface BubbleProps extends MessageBubbleProps {
  /**
   * Whether to show the author's name and picture. In groups, only the first of several messages
   * from one person shows them.
   */
  showAvatar?: boolean;
  /** Whether nothing in the message can be pressed. */
  isStill?: boolean;
}

type Shown = 'message' | 'quotedMessage' | 'quoteSenderLabel' | 'translation';

/**
 * What is needed to draw a message: its quote and translation, and `Bubble`, the component for it.
 */
export interface MessageContext
  extends Pick<BubbleProps, Shown | 'peerDid' | 'selfDid' | 'showAvatar'> {
  Bubble: ComponentType<BubbleProps>;
}

export interface MessageContextOptions extends Pick<MessageContext, 'Bubble' | 'peerDid'> {
  conversation: Conversation;
  translation: Pick<MessageTranslation, 'viewFor'>;
  /**
   * The name of another person who wrote a message. Not called for messages with a pseudonym, as in
   * private groups.
   */
  nameOf: (message: ChatMessage) => string;
}

/** Provides the names and quotes that the messages of a conversation show. */
export function useMessageContext({
  conversation,
  translation: { viewFor },
  nameOf,
  ...options
}: MessageContextOptions) {
  const t = useT();
  const selfDid = useAuth().did ?? undefined;
  const quotable = useQuotableMessages(conversation);

  const authorOf = (message: ChatMessage): string =>
    message.fromMe ? t('你') : message.pseudonym || nameOf(message);

  return {
    authorOf,

    contextOf(message: ChatMessage): MessageContext {
      const quotedMessage = quotedOf(message, quotable) ?? undefined;
      return {
        ...{ message, quotedMessage, selfDid, ...options },
        quoteSenderLabel: quotedMessage ? authorOf(quotedMessage) : '',
        translation: viewFor(message),
      };
    },
  };
}
