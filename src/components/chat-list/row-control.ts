import type { ReactNode } from 'react';
import type { Conversation } from '@/services/chat/chat-records';

/** What the rows of the chat list tell the list. */
export interface ConvRowControl {
  /** The conversation whose swipe buttons are open. */
  openSwipeId: string | null;
  setOpenSwipeId: (id: string | null) => void;
  /** A row is drawn sideways, or let go. */
  onSwipeActiveChange: (active: boolean) => void;
  /** `rowTop` counts from the top of the window. */
  onLongPress: (
    conversation: Conversation,
    title: string,
    rowElement: ReactNode,
    rowTop: number,
  ) => void;
  onMute: (conversation: Conversation) => void;
  onHide: (conversation: Conversation) => void;
  onDelete: (conversation: Conversation, title: string) => void;
}
