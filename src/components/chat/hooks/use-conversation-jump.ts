import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import type { InvertedListHandle } from '@/platform/list/inverted-list';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { LocateTarget } from '@/services/chat/device-store/locate-target';
import type { GroupListItem } from '@/services/chat/view/group-conversation-items';
import { loadBackTo, useLocateTarget } from '@/state/chats';

const HIGHLIGHT_MS = 1900;
/** How long to wait before scrolling, because a screen that has just opened slides in first. */
const LOCATE_MS = 320;

/**
 * The last request to scroll to a message. It is noted so that it is carried out only once, even if
 * two screens of the conversation are open on top of each other.
 */
let handledNonce = 0;

interface Options {
  conversationId: string;
  list: RefObject<InvertedListHandle | null>;
  /** The rows of the message list, in the same order. */
  items: readonly GroupListItem[];
  /**
   * Called when another page, such as the search, leads to a message, so that a shortened text is
   * shown in full.
   */
  onExpand: (id: MessageRowId) => void;
}

/** Scrolls to a message and highlights it for a moment. */
export function useConversationJump({ conversationId, list, items, onExpand }: Options) {
  const target = useLocateTarget();
  const [highlighted, setHighlighted] = useState<{ id: MessageRowId }>();

  const indexOf = (id: MessageRowId) =>
    items.findIndex((item) => (item.kind === 'msg' ? item.message.id : item.id) === id);

  useEffect(() => {
    if (!highlighted) return;
    const timer = setTimeout(() => setHighlighted(undefined), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlighted]);

  const isNew = useEffectEvent(({ convId, nonce }: LocateTarget): boolean => {
    if (convId !== conversationId || nonce <= handledNonce) return false;
    handledNonce = nonce;
    return true;
  });

  const show = useEffectEvent((id: MessageRowId) => {
    const index = indexOf(id);
    const item = items[index];
    if (!item) return;
    if (item.kind === 'msg') onExpand(item.id);
    list.current?.scrollToIndex(index);
  });

  useEffect(() => {
    if (!target || !isNew(target)) return;
    const { convId, msgId } = target;
    let isWanted = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    void loadBackTo(convId, msgId).then((isThere) => {
      if (!isThere || !isWanted) return;
      setHighlighted({ id: msgId });
      timer = setTimeout(() => show(msgId), LOCATE_MS);
    });
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [target]);

  return {
    highlightedId: highlighted?.id,

    /** Scrolls to a message and highlights it. Returns false if it isn't loaded. */
    jumpTo(id: MessageRowId): boolean {
      const index = indexOf(id);
      if (index < 0) return false;
      list.current?.scrollToIndex(index);
      setHighlighted({ id });
      return true;
    },
  };
}
