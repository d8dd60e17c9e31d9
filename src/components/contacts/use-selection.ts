import { useState } from 'react';
import type { Did } from '@/lib/did';

/** People who are ticked, in the order in which that happened. */
export function useSelection() {
  const [selection, setSelection] = useState<readonly Did[]>([]);
  return {
    selection,
    toggle: (did: Did) =>
      setSelection((before) =>
        before.includes(did) ? before.filter((other) => other !== did) : [...before, did],
      ),
  };
}
