import { useState } from 'react';
import { useLockProofState } from '@/hooks/use-lock-proof-state';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';

interface Options {
  /** The saved text. The page shows it, and later changes of it, until the user starts typing. */
  current: string;
  save: (text: string) => Promise<unknown>;
  onFailed: (error: unknown) => void;
}

const typedTexts = new Map<string, string>();

/** The state of a page on which one text is edited. The page closes once the text is saved. */
export function useTextEdit({ current, save, onFailed }: Options) {
  const { whenInFront } = useFrontScreen();
  const [typed, setTyped] = useLockProofState(typedTexts);
  const [isSaving, setSaving] = useState(false);
  const text = typed ?? current;
  const canSave = text.trim() !== current.trim() && !isSaving;

  return {
    text,
    setTyped,
    isSaving,
    canSave,

    async saveAndClose(): Promise<void> {
      if (!canSave) return;
      setSaving(true);
      try {
        await save(text);
        whenInFront(goBack);
      } catch (error) {
        onFailed(error);
        setSaving(false);
      }
    },
  };
}
