import { router } from 'expo-router';
import { useState } from 'react';
import type { View } from 'react-native';
import { useMessageTranslation } from '@/components/translation/use-message-translation';
import type { PermissionScene } from '@/components/ui/permission-copy';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import type { MenuTarget } from '../conversation-message-menu';
import { useConversationComposer } from './use-conversation-composer';
import { type MessageContextOptions, useMessageContext } from './use-message-context';
import { useOpenConversation } from './use-open-conversation';
import { useSelectedMessages } from './use-selected-messages';
import { useSpokenMessages } from './use-spoken-messages';

interface Options extends Omit<MessageContextOptions, 'conversation' | 'translation'> {
  /** How long a toast about a success is shown. */
  toastMs?: number;
}

/** The state of a conversation's screen, with one person or with a group. */
export function useConversationPage(conversation: Conversation, { toastMs, ...people }: Options) {
  const t = useT();
  const [toast, showToast] = useToast(toastMs);
  const [missingPermission, setMissingPermission] = useState<PermissionScene>();
  const [menu, setMenu] = useState<MenuTarget | null>(null);

  const onTooLongToTranslate = () => showToast(t('文本过长，需设置第三方翻译'), FAILURE);
  const translation = useMessageTranslation(onTooLongToTranslate);
  const { authorOf, contextOf } = useMessageContext({ conversation, translation, ...people });
  const composer = useConversationComposer({
    ...{ conversation, translation, onTooLongToTranslate, showToast },
    explainPermission: setMissingPermission,
  });
  const selection = useSelectedMessages({
    ...{ conversation, showToast },
    onForward() {
      setMenu(null);
      router.push({ pathname: '/group-invite-forward', params: { forward: '1' } });
    },
  });
  useOpenConversation(conversation, composer.awaitTyping);
  useSpokenMessages(conversation, { authorOf, isRecording: composer.media.isRecording });

  /**
   * Opens the menu, which shows a copy of the pressed row. The row is measured so that the copy
   * gets the same size. The function is declared here, and not in the object below: there it would
   * change with each key the user types, and all messages would be rendered again.
   */
  function openMenu(message: ChatMessage, row: View | null): void {
    keyboard.dismiss();
    if (!row) setMenu({ message, anchor: null });
    row?.measureInWindow((x, y, width, height) =>
      setMenu({ message, anchor: { x, y, width, height } }),
    );
  }

  return {
    ...{ conversation, authorOf, contextOf, translation, composer, selection },
    ...{ toast, showToast, menu, openMenu, missingPermission, setMissingPermission },

    closeMenu(): void {
      setMenu(null);
      composer.awaitTyping();
    },
  };
}
