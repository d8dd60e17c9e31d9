import { useEffect, useState } from 'react';
import { logFailure } from '@/lib/errors';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { searchAccountMessages } from '@/services/search/account-search';
import { useChatsLoaded } from '@/state/chats';

/** Whoever types on meanwhile wants to find something else. */
const TYPING_MS = 250;

interface Options {
  limit: number;
  /** Without one all are searched. */
  conversationId?: string;
  /**
   * With this text a failure is logged, and what was found before stays. Without it a failure means
   * that there are no hits. The same holds while the database isn't open, but for the log.
   */
  failureText?: string;
}

export interface FoundMessages {
  hits: MessageSearchHit[];
  /** For which they were found: the next search may still be running. */
  keyword: string;
}

/** Searches whenever the text has changed. Undefined until a first search has ended. */
export function useMessageSearch(
  text: string,
  { limit, conversationId, failureText }: Options,
): FoundMessages | undefined {
  const [found, setFound] = useState<FoundMessages>();
  // Before that, nothing would be found.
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
