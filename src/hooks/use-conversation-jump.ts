import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import type { InvertedListHandle } from '@/platform/inverted-list';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { ChatItem } from '@/services/chat/conversation-items';
import { useLocateTarget } from '@/state/chats';

const HIGHLIGHT_MS = 1900;
/** A screen that has just opened slides in first. */
const LOCATE_MS = 320;

/** Of all conversation screens together: two may lie above each other. */
let handledNonce = 0;

interface Options {
  conversationId: string;
  list: RefObject<InvertedListHandle | null>;
  /** In the order of the list. */
  items: readonly ChatItem[];
  /** The message is to be shown whole. */
  onExpand: (id: MessageRowId) => void;
}

/** Leads to one message, and marks it for a moment. */
export function useConversationJump({ conversationId, list, items, onExpand }: Options) {
  const target = useLocateTarget();
  const [highlighted, setHighlighted] = useState<{ id: MessageRowId }>();

  const indexOf = (id: MessageRowId) =>
    items.findIndex((item) => item.kind === 'msg' && item.id === id);

  useEffect(() => {
    if (!highlighted) return;
    const timer = setTimeout(() => setHighlighted(undefined), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlighted]);

  /** Whether there is a new request for a message that is loaded. */
  const accept = useEffectEvent((): boolean => {
    if (target?.convId !== conversationId || target.nonce <= handledNonce) return false;
    handledNonce = target.nonce;
    return indexOf(target.msgId) >= 0;
  });

  const show = useEffectEvent((id: MessageRowId) => {
    onExpand(id);
    const index = indexOf(id);
    if (index >= 0) list.current?.scrollToIndex(index);
  });

  useEffect(() => {
    if (!target || !accept()) return;
    setHighlighted({ id: target.msgId });
    const timer = setTimeout(() => show(target.msgId), LOCATE_MS);
    return () => clearTimeout(timer);
  }, [target]);

  return {
    highlightedId: highlighted?.id,

    /** False when the message isn't loaded. */
    jumpTo(id: MessageRowId): boolean {
      const index = indexOf(id);
      if (index < 0) return false;
      list.current?.scrollToIndex(index);
      setHighlighted({ id });
      return true;
    },
  };
}
