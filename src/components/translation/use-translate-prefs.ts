import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { logFailure } from '@/lib/errors';
import type { TranslatePrefs } from '@/services/translation/create-translate-preferences';
import {
  loadTranslatePrefs,
  patchTranslatePrefs,
} from '@/services/translation/translate-preferences';

/** Read anew whenever the screen comes to the front, as others change them too. */
export function useTranslatePrefs() {
  const [prefs, setPrefs] = useState<TranslatePrefs>();
  useFocusEffect(
    useCallback(() => {
      void loadTranslatePrefs().then(setPrefs);
    }, []),
  );

  /** What couldn't be saved isn't shown either. */
  async function save(changes: Partial<TranslatePrefs>): Promise<boolean> {
    const saved = await patchTranslatePrefs(changes).catch(
      logFailure('[translate-prefs] 保存失败:'),
    );
    if (saved) setPrefs(saved);
    return !!saved;
  }

  return { prefs, save };
}
