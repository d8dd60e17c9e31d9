import { useEffect, useState } from 'react';
import type { Did } from '@/lib/did';
import type { PeerCard } from '@/services/contacts/contact-types';
import { resolvePeerCard, updateContactIdentity } from '@/state/contacts';

/**
 * Fetches a person's current names and picture, and stores them if the person is a contact. Empty
 * until they have arrived.
 */
export function useFreshCard(did: Did): PeerCard {
  const [answer, setAnswer] = useState<{ did: Did; card: PeerCard }>();

  useEffect(() => {
    if (!did) return;
    let isCurrent = true;
    void resolvePeerCard(did).then((card) => {
      if (!isCurrent) return;
      setAnswer({ did, card });
      updateContactIdentity(did, card);
    });
    return () => {
      isCurrent = false;
    };
  }, [did]);

  return answer?.did === did ? answer.card : {};
}
