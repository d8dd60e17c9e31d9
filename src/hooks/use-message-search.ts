import { useEffect, useState } from 'react';
import { logFailure } from '@/lib/errors';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { searchAccountMessages } from '@/services/search/account-search';
import { useChatsLoaded } from '@/state/chats';

/** How long to wait for the next key before searching. */
const TYPING_MS = 250;

interface Options {
  limit: number;
  /** If missing, all conversations are searched. */
  conversationId?: string;
  /**
   * If this is set, a failed search keeps the previous results and is logged with this text.
   * Otherwise it shows no results. A closed database counts as a failure, but isn't logged.
   */
  failureText?: string;
}

export interface FoundMessages {
  hits: MessageSearchHit[];
  /** The keyword of these results. A search for the current text may still be running. */
  keyword: string;
}

/** Searches each time the text has changed. `undefined` until the first search has finished. */
export function useMessageSearch(
  text: string,
  { limit, conversationId, failureText }: Options,
): FoundMessages | undefined {
  const [found, setFound] = useState<FoundMessages>();
  // Before the chats are loaded, a search would find nothing.
  const isLoaded = useChatsLoaded();

  useEffect(() => {
    const keyword = text.trim();
    if (!keyword || !isLoaded) return;
    let isCurrent = true;
    const show = (hits: MessageSearchHit[]) => {
      if (isCurrent) setFound({ hits, keyword });
    };

    const timer = setTimeout(() => {
      const search = searchAccountMessages(keyword, limit, conversationId, () => isCurrent);
      if (search) search.then(show, failureText ? logFailure(failureText) : () => show([]));
      else if (!failureText) show([]);
    }, TYPING_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [text, limit, conversationId, failureText, isLoaded]);

  return found;
}
