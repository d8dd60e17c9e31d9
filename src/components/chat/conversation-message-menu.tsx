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
  /** The place of the message's row in the window. Null if it isn't known. */
  anchor: MenuAnchor | null;
}

interface Props {
  conversationId: string;
  /**
   * The message as it was when the menu opened. It decides which actions are offered, so that they
   * don't move under the finger.
   */
  target: MenuTarget;
  /** The message as it is now. It may have been sent since the menu was opened. */
  current: ChatMessage;
  /**
   * What the menu's copy of the message shows besides its own content, such as a quote or a
   * translation.
   */
  contextOf: (message: ChatMessage) => MessageContext;
  /**
   * Handlers for actions that the menu doesn't carry out itself. Actions without a handler aren't
   * offered.
   */
  handlers: Partial<Record<MessageMenuKey, (message: ChatMessage) => void>>;
  showToast: ShowToast;
  onClose: () => void;
}

/** The menu that a long press on a message opens. */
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
