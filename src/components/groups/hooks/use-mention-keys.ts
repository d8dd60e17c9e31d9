import { useState } from 'react';
import type { TextInputKeyPressEvent } from 'react-native';
import { isOfInputMethod } from '@/platform/input/input-method';
import { keyboard } from '@/platform/input/keyboard';

const STEPS: Partial<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

/** On a computer, the arrow keys move through the candidates for a mention, and Enter picks one. */
export function useMentionKeys<Candidate extends { did: string }>(
  candidates: readonly Candidate[],
  onPick: (candidate: Candidate) => void,
) {
  // When the candidates change, the selection starts at the top again.
  const list = candidates.map(({ did }) => did).join();
  const [chosen, setChosen] = useState({ list, index: 0 });
  const index = chosen.list === list ? chosen.index : 0;
  const candidate = keyboard.isAlwaysThere() ? candidates[index] : undefined;

  function onKeyPress(event: TextInputKeyPressEvent): void {
    const { key } = event.nativeEvent;
    const step = STEPS[key];
    if (!candidate || isOfInputMethod(event.nativeEvent) || !(step || key === 'Enter')) return;
    event.preventDefault();
    const { length } = candidates;
    if (step) setChosen({ list, index: (index + step + length) % length });
    else {
      setChosen({ list, index: 0 });
      onPick(candidate);
    }
  }

  return { onKeyPress, chosenIndex: candidate && index };
}
