import { useState } from 'react';
import type { Did } from '@/lib/did';

interface Options {
  /** Ticked from the start. */
  initial?: readonly Did[];
  /** Beyond so many, ticks do nothing. */
  max?: number;
}

/** People who are ticked, in the order in which that happened. */
export function useSelection({ initial = [], max = Number.POSITIVE_INFINITY }: Options = {}) {
  const [selection, setSelection] = useState<readonly Did[]>(initial);
  return {
    selection,
    toggle: (did: Did) =>
      setSelection((before) => {
        if (before.includes(did)) return before.filter((other) => other !== did);
        return before.length < max ? [...before, did] : before;
      }),
  };
}
