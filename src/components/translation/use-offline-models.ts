import { useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { logFailure } from '@/lib/errors';
import { loadOnDeviceTranslator } from '@/platform/on-device-translation';
import type { ModelCode } from '@/services/translation/offline-languages';
import type { OfflinePackAccess } from '@/services/translation/pack-downloads';

/** Loads the translator that works without a network. Null if this device has none. */
const getOfflinePackAccess = (): Promise<OfflinePackAccess | null> =>
  loadOnDeviceTranslator().catch((error) => {
    logFailure('[translate] 端上翻译不可用:')(error);
    return null;
  });

/**
 * The languages that this device can translate offline. Reloaded whenever the screen comes to the
 * front.
 */
export function useOfflineModels() {
  const [access, setAccess] = useState<OfflinePackAccess | null>(null);
  const [present, setPresent] = useState<readonly ModelCode[]>([]);

  useFocusEffect(
    useCallback(() => {
      let isInFront = true;
      async function read(): Promise<void> {
        const found = await getOfflinePackAccess();
        const models = await found
          ?.downloadedLanguages()
          .catch(logFailure('[translate] 查已下载语言包失败'));
        if (!isInFront) return;
        setAccess(found);
        if (models) setPresent(models);
      }
      void read();
      return () => {
        isInFront = false;
      };
    }, []),
  );

  return { access, present, setPresent };
}
