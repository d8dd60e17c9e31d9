import { useEffect, useState } from 'react';
import { IDENTITY_SEARCH_MIN } from '@/lib/contacts/new-chat-items';
import { logFailure } from '@/lib/errors';
import type { NameCard } from '@/services/name/name-gateway';
import { searchGlobal } from '@/state/contacts';

/** The delay after the last keystroke. */
const IDENTITY_SEARCH_DELAY_MS = 300;

interface Answer {
  query: string;
  /** The people who were found, or undefined if the search failed. */
  hits: NameCard[] | undefined;
}

/**
 * Asks the name server each time the text changes. Earlier results stay until the answer arrives.
 */
export function useIdentitySearch(query: string) {
  const [answer, setAnswer] = useState<Answer>();
  const isLongEnough = query.trim().length >= IDENTITY_SEARCH_MIN;
  // A new search must not begin with the results of the last one.
  if (!isLongEnough && answer) setAnswer(undefined);

  useEffect(() => {
    if (!isLongEnough) return;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const failed = logFailure('[contact-add] 全局搜索失败:');
      const hits = await searchGlobal(query.trim()).catch(failed);
      if (isCurrent) setAnswer({ query, hits });
    }, IDENTITY_SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [query, isLongEnough]);

  return {
    hits: answer?.hits ?? [],
    hasFailed: answer !== undefined && !answer.hits,
    isSearching: isLongEnough && answer?.query !== query,
  };
}
