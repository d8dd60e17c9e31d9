import type { MessageContext } from '@/components/chat/hooks/use-message-context';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { formatEditedNote } from '@/lib/time-format';
import { copyText } from '@/platform/clipboard';
import type { ChatMessage } from '@/services/chat/chat-records';
import {
  type MessageMenuKey,
  MSG_MENU_PRESENTATION,
  messageMenuKeys,
} from '@/services/chat/message-menu';
import { canReactTo } from '@/services/chat/message-menu-keys';
import {
  deleteMessageLocal,
  messagePreviewText,
  sendReaction,
  useConversation,
} from '@/state/chats';
import { StillMessage } from './conversation-message-row';
import type { MenuAnchor } from './msg-menu-anchor';
import { MsgMenuSheet } from './msg-menu-sheet';

export interface MenuTarget {
  message: ChatMessage;
  /** Where its row stands in the window. */
  anchor: MenuAnchor | null;
}

interface Props {
  conversationId: string;
  /** Decides what is offered, so that nothing moves below a finger. */
  target: MenuTarget;
  /** The same message, which may be sent while the menu is open. */
  current: ChatMessage;
  /** What the copy of the message shows beside it. */
  contextOf: (message: ChatMessage) => MessageContext;
  /** The others are carried out here. Those that are missing aren't offered. */
  handlers: Partial<Record<MessageMenuKey, (message: ChatMessage) => void>>;
  showToast: ShowToast;
  onClose: () => void;
}

/** What can be done with a message that was pressed long. */
export function ConversationMessageMenu({ target, current, contextOf, onClose, ...props }: Props) {
  const { conversationId, showToast } = props;
  const { message, anchor } = target;
  const t = useT();
  const conversation = useConversation(conversationId);

  const handlers: Props['handlers'] = {
    copy: ({ text }) =>
      void copyText(messagePreviewText(text)).then(
        () => showToast(t('已复制')),
        (error) => {
          logFailure('[chat] 复制失败:')(error);
          showToast(t('操作失败，请重试'), FAILURE);
        },
      ),
    del({ id }) {
      deleteMessageLocal(conversationId, id);
      showToast(t('已删除'));
    },
    ...props.handlers,
  };

  const actions = messageMenuKeys(message, conversation).flatMap((key) => {
    const handle = handlers[key];
    return handle ? { key, ...MSG_MENU_PRESENTATION[key], onPress: () => handle(current) } : [];
  });

  function react(emoji: string): void {
    const isAdded = sendReaction(conversationId, current.id, emoji);
    showToast(isAdded ? t('已回应 ') + emoji : t('已取消回应'));
  }

  return (
    <MsgMenuSheet
      visible
      mine={message.fromMe}
      anchor={anchor}
      preview={<StillMessage {...contextOf(current)} />}
      actions={actions}
      editedNote={message.editedAt ? formatEditedNote(message.editedAt) : undefined}
      onReact={canReactTo(message, conversation) ? react : undefined}
      onClose={onClose}
    />
  );
}
