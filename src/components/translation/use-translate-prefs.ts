import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { subscribeLocale } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import type { TranslatePrefs } from '@/services/translation/create-translate-preferences';
import {
  loadTranslatePrefs,
  patchTranslatePrefs,
} from '@/services/translation/translate-preferences';

/**
 * The translation settings. Reloaded whenever the screen comes to the front, because other screens
 * change them, too.
 */
export function useTranslatePrefs() {
  const [prefs, setPrefs] = useState<TranslatePrefs>();
  useFocusEffect(
    useCallback(() => {
      const load = () => void loadTranslatePrefs().then(setPrefs);
      load();
      // Loads the settings again when the app's language changes, because received messages are
      // translated into that language if the user has chosen no other.
      return subscribeLocale(load);
    }, []),
  );

  /** Saves the changes, and shows them only if that succeeds. */
  async function save(changes: Partial<TranslatePrefs>): Promise<boolean> {
    const saved = await patchTranslatePrefs(changes).catch(
      logFailure('[translate-prefs] 保存失败:'),
    );
    if (saved) setPrefs(saved);
    return !!saved;
  }

  return { prefs, save };
}
