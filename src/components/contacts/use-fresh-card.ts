import { useEffect, useState } from 'react';
import type { Did } from '@/lib/did';
import type { PeerCard } from '@/services/contacts/contact-types';
import { resolvePeerCard, updateContactIdentity } from '@/state/contacts';

/** How somebody presents themselves now, which a contact then keeps. Empty until that is known. */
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
