import { useState } from 'react';
import { useLockProofState } from '@/hooks/use-lock-proof-state';
import type { Did } from '@/lib/did';

interface Options {
  /** The people who are selected at the start. */
  initial?: readonly Did[];
  /** The most people who can be selected. Further presses do nothing. */
  max?: number;
}

const selections = new Map<string, readonly Did[]>();

/** The selected people, in the order in which they were selected. */
export function useSelection({ initial = [], max = Number.POSITIVE_INFINITY }: Options = {}) {
  const [first] = useState(initial);
  const [selection = first, setSelection] = useLockProofState(selections);
  return {
    selection,
    toggle: (did: Did) =>
      setSelection((before = first) => {
        if (before.includes(did)) return before.filter((other) => other !== did);
        return before.length < max ? [...before, did] : before;
      }),
  };
}
