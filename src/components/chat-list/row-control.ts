import type { ReactNode } from 'react';
import type { Conversation } from '@/services/chat/chat-records';

/** The chat list's functions and state for its rows. */
export interface ConvRowControl {
  /** The conversation whose swipe buttons are open. */
  openSwipeId: string | null;
  setOpenSwipeId: (id: string | null) => void;
  /**
   * Called with `true` when the user begins to swipe a row sideways, and with `false` when the
   * swipe ends.
   */
  onSwipeActiveChange: (active: boolean) => void;
  /** `rowTop` is the distance from the top of the window to the row. */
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
