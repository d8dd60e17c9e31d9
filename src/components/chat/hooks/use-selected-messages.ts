import { useState } from 'react';
import { useBackPress } from '@/hooks/use-back-press';
import { useMessageSelection } from '@/hooks/use-message-selection';
import { useT } from '@/i18n/i18n';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { lastingIdOf } from '@/services/chat/messages/message-ids';
import { deleteMessageLocal } from '@/state/chats';

interface Options {
  conversation: Conversation;
  showToast: (text: string) => void;
  /** Opens the screen for forwarding. Called once the chosen messages are ready for it. */
  onForward: () => void;
}

/** The selected messages of a conversation, and the actions for all of them together. */
export function useSelectedMessages({ conversation, showToast, onForward }: Options) {
  const { id, messages } = conversation;
  const t = useT();
  const { selectMode, selectedIds, enter, exit, toggle, ...selection } = useMessageSelection();
  const [isDeleting, setDeleting] = useState(false);
  useBackPress(selectMode, exit);

  const selectedMessages = () =>
    messages.filter((message) => selectedIds.has(lastingIdOf(message)));

  function forward(chosen: readonly ChatMessage[]): void {
    if (selection.forward(chosen)) onForward();
  }

  return {
    ...{ selectMode, selectedIds, enter, exit, toggle, forward },
    forwardSelected: () => forward(selectedMessages()),

    /** Whether the user is being asked to confirm the deletion. */
    isDeleting,
    askToDelete: () => setDeleting(true),
    keep: () => setDeleting(false),

    deleteSelected(): void {
      for (const message of selectedMessages()) deleteMessageLocal(id, message.id);
      showToast(t('{length} 条已删除', { length: selectedIds.size }));
      setDeleting(false);
      exit();
    },
  };
}
