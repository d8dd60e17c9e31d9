import { useState } from 'react';
import type { Did } from '@/lib/did';

/** People who are ticked, in the order in which that happened. Beyond `max`, ticks do nothing. */
export function useSelection(max = Number.POSITIVE_INFINITY) {
  const [selection, setSelection] = useState<readonly Did[]>([]);
  return {
    selection,
    toggle: (did: Did) =>
      setSelection((before) => {
        if (before.includes(did)) return before.filter((other) => other !== did);
        return before.length < max ? [...before, did] : before;
      }),
  };
}
