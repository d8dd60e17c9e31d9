import { useEffect, useState } from 'react';
import { logFailure } from '@/lib/errors';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { searchAccountMessages } from '@/services/search/account-search';
import { useChatsLoaded } from '@/state/chats';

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

/** Searches with each change of the text. Undefined until a first search has ended. */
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

    const search = searchAccountMessages(keyword, limit, conversationId);
    if (search) search.then(show, failureText ? logFailure(failureText) : () => show([]));
    else if (!failureText) show([]);
    return () => {
      isCurrent = false;
    };
  }, [text, limit, conversationId, failureText, isLoaded]);

  return found;
}
