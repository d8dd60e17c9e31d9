import { useEffect, useState } from 'react';
import { canonicalDid, isValidDid } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { IDENTITY_SEARCH_MIN } from '@/lib/new-chat-items';
import type { NameCard } from '@/services/name/create-name-gateway';
import { searchGlobal } from '@/state/contacts';

/** From the last keystroke. */
const IDENTITY_SEARCH_DELAY_MS = 300;

/** Asks the name server anew with each change of the text. Earlier hits stay until it answers. */
export function useIdentitySearch(query: string): { hits: NameCard[]; isSearching: boolean } {
  const [answer, setAnswer] = useState<{ query: string; hits: NameCard[] }>();
  const isLongEnough = query.trim().length >= IDENTITY_SEARCH_MIN;

  useEffect(() => {
    if (!isLongEnough) return;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const hits = await findIdentities(query.trim());
      if (isCurrent) setAnswer({ query, hits });
    }, IDENTITY_SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [query, isLongEnough]);

  return {
    hits: (isLongEnough && answer?.hits) || [],
    isSearching: isLongEnough && answer?.query !== query,
  };
}

/** Answers of a person come under the one spelling of their DID, and belong into the same chat. */
async function findIdentities(query: string): Promise<NameCard[]> {
  const cards = await searchGlobal(query).catch(logFailure('[contact-add] 全局搜索失败:'));
  return (cards ?? [])
    .filter(({ did }) => isValidDid(did))
    .map((card) => ({ ...card, did: canonicalDid(card.did) }));
}
