import { useState } from 'react';
import { useT } from '@/i18n/i18n';
import type { Conversation } from '@/services/chat/chat-records';
import { conversationSessionId, markRead, removeConversation } from '@/state/chats';
import { openConvConfirm, openConvMenu } from '@/state/conv-overlay';
import {
  getPref,
  isConvMuted,
  setDeleted,
  setHidden,
  setMuted,
  setPinned,
} from '@/state/conv-prefs';
import { Skeleton } from '@/theme/tokens';
import type { ConvRowControl } from './row-control';

/** The actions of the chat list's menu and swipe buttons. */
export function useConvRowControl(onSwipeActiveChange: (active: boolean) => void): ConvRowControl {
  const t = useT();
  const [openSwipeId, setOpenSwipeId] = useState<string | null>(null);

  function askToDelete(conversation: Conversation, title: string): void {
    openConvConfirm({
      title: '删除会话',
      message: t('删除后将移除与「{title}」的本地聊天记录，且不可恢复。', { title }),
      confirmLabel: '删除',
      danger: true,
      onConfirm() {
        withSession(conversation, (session) => setDeleted(session, true));
        removeConversation(conversation.id);
      },
    });
  }

  return {
    openSwipeId,
    setOpenSwipeId,
    onSwipeActiveChange,
    onMute: toggleMute,
    onHide: hide,
    onDelete: askToDelete,

    onLongPress(conversation, title, row, rowTop) {
      const session = sessionOf(conversation);
      const { pinned } = getPref(session);
      openConvMenu({
        row,
        rowTop,
        rowHeight: Skeleton.conversationRow.height,
        pinned,
        muted: isConvMuted(session),
        handlers: {
          onTogglePin: () => withSession(conversation, (session) => setPinned(session, !pinned)),
          onToggleMute: () => toggleMute(conversation),
          onMarkRead: () => markRead(conversation.id, { sendReceipt: false }),
          onHide: () => hide(conversation),
          onDelete: () => askToDelete(conversation, title),
        },
      });
    },
  };
}

const sessionOf = ({ id }: Conversation): string => conversationSessionId(id) ?? '';

/**
 * Changes the stored preferences of a conversation. They are stored by the id under which all
 * devices of the identity know it. A conversation without one is left alone, because all such
 * conversations would share one entry.
 */
function withSession(conversation: Conversation, change: (session: string) => void): void {
  const session = sessionOf(conversation);
  if (session) change(session);
}

const toggleMute = (conversation: Conversation): void =>
  withSession(conversation, (session) => setMuted(session, !isConvMuted(session)));

const hide = (conversation: Conversation): void =>
  withSession(conversation, (session) => setHidden(session, true));
