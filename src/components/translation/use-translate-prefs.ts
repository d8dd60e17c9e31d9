import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { subscribeLocale } from '@/i18n/i18n';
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
      const load = () => void loadTranslatePrefs().then(setPrefs);
      load();
      // Whoever has chosen no language for chats reads them in the app's.
      return subscribeLocale(load);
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
